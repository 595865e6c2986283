import { fetchJson, isRecord, withoutSlash } from '#common';
import { doorHeaders, doorsOf } from '#contracts/model-endpoints';
import { type ModelRefusal, readRefusal } from '#contracts/model-refusals';
import { DEFAULT_MODEL, modelFile } from './model-file.ts';
import { isVendor, listModels, vendorBase } from './model-vendor.ts';

export interface ModelTrial {
  ok: boolean;
  address: string;
  model: string;
  /** 0 when no answer came; then `error` says why. */
  status: number;
  error: string;
  /** How many models the endpoint lists. */
  models: number;
  /** Why the endpoint would refuse a turn, in its own words. */
  words: string;
}

/**
 * Tries the saved endpoint with a key. An endpoint of the user's own is asked a real question as well: many show their
 * list to everybody, whatever the key and the model.
 */
export async function tryModel(key: string, timeoutMs: number): Promise<ModelTrial> {
  const until = Date.now() + timeoutMs;
  const { baseUrl, model: chosen } = modelFile().read();
  const address = withoutSlash(baseUrl || vendorBase());
  const model = chosen || DEFAULT_MODEL;
  const { ok, status, error, models } = await listModels(address, key, timeoutMs);
  const trial = { ok, address, model, status, error, models: models.length, words: '' };
  if (!/^https?:/i.test(address)) return { ...trial, error: '接口地址要以 http:// 或 https:// 开头' };
  if (!status || isVendor(baseUrl)) return trial;
  const refusal = await refusalOfTurns(address, key, model, until);
  if (!refusal) return { ...trial, ok: true, status: 200 };
  return { ...trial, ok: false, status: refusal.status, words: refusal.words };
}

/** What needs no change of the settings: a busy server comes to it, and nobody asks for one word alone. */
const NO_FAILURE = ['passing', 'loading', 'too_long'];

/** Every turn offers tools, and a server or a model that can't call any refuses it. */
const TOOL = { name: 'ls', description: '列出文件夹的内容' };
const INPUT = { type: 'object', properties: { path: { type: 'string' } } };
const TOOLS = {
  messages: { ...TOOL, input_schema: INPUT },
  completions: { type: 'function', function: { ...TOOL, parameters: INPUT } },
};

async function refusalOfTurns(
  address: string,
  key: string,
  model: string,
  until: number,
): Promise<ModelRefusal | null> {
  const doors = doorsOf(address);
  const question = { model, max_tokens: 1, messages: [{ role: 'user', content: '你好' }] };
  for (;;) {
    const { door } = doors;
    const timeoutMs = Math.max(1, until - Date.now());
    const body = { ...question, tools: [TOOLS[door.form]] };
    const reply = await fetchJson(door.url, { headers: doorHeaders(door, key), body, timeoutMs });
    if (reply.error || (reply.ok && isRecord(reply.json) && !reply.json.error)) return null;
    const refusal = readRefusal(reply.status, reply.text, key);
    if (doors.goOn(refusal.kind)) continue;
    return NO_FAILURE.includes(refusal.kind) ? null : refusal;
  }
}
