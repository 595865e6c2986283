import type { IncomingMessage, ServerResponse } from 'node:http';
import { asRecord, parseJson, recordsIn, textOf, transportCode } from '#common';
import type { ServicesConfig } from '#contracts/services';
import { forwardRequest, readBody } from '#server';
import { sendJson, statusForm, successOf } from '../http.ts';

/** Entries that the data asset service took over. */
const MOVED: [RegExp, string][] = [
  [/^\/dataauth(\/|$)/, 'DataAPIKEY 签发与授权'],
  [/^\/approvals(\/|$)/, '写操作审批'],
  [/^\/apps\/[^/]+\/grants(\/|$)/, '数据授权'],
];

const LEGACY: [RegExp, string][] = [
  [/^\/cap(\/|$)/, 'GET /data/v1/capabilities · POST /data/v1/capabilities/:capId/invoke'],
  [/^\/audit(\/|$)/, 'GET /data/v1/audit/me（只看自己应用）；管理员查全量用数据资产服务管理台'],
];

const FORWARD = /^\/(data\/v1\/|(catalog|real|connectors)(\/|$))/;
const CAPABILITIES = '/data/v1/capabilities';
const KEY_MISSING =
  '还没有数据服务 KEY：请登录Tarnello 账号（左下「去登录」，登录后自动领取），或到「设置 → 工程与服务」填 DataAPIKEY';

type DataSettings = ServicesConfig['data'];

export function isDataPlanePath(pathname: string): boolean {
  return FORWARD.test(pathname) || [...MOVED, ...LEGACY].some(([path]) => path.test(pathname));
}

/**
 * Hands the data plane to the configured data asset service and adds the key that pages never see. Authorization,
 * scopes, audit and approvals all happen there. False when the path is none of the data plane's.
 */
export async function handleDataPlane(
  req: IncomingMessage,
  res: ServerResponse,
  url: URL,
  data: DataSettings,
): Promise<boolean> {
  if (!isDataPlanePath(url.pathname)) return false;
  const { status, body } = await answer(req, res, url, data);
  sendJson(res, status, body);
  return true;
}

/** What the data service said, or would have. */
interface Reply {
  status: number;
  body: unknown;
}

function refuse(status: number, reason: string, message: string): Reply {
  return { status, body: statusForm.refusal({ status, reason, message }) };
}

async function answer(req: IncomingMessage, res: ServerResponse, url: URL, data: DataSettings): Promise<Reply> {
  const { pathname } = url;
  const moved = MOVED.find(([path]) => path.test(pathname));
  if (moved) {
    const place = `管理入口：${data.base}/data/admin/`;
    return refuse(410, 'moved_to_data_service', `${moved[1]}已迁到数据资产服务，客户端不再提供。${place}`);
  }
  const call = capabilityCall(pathname);
  const incomingKey = textOf(req.headers['x-data-api-key']);
  if (call) return answerCapability(req, res, url, data, call, data.apiKey || incomingKey);
  const legacy = LEGACY.find(([path]) => path.test(pathname));
  if (legacy) return refuse(410, 'legacy_path_removed', `旧路径 ${pathname} 已废弃，请改用：${legacy[1]}`);

  const body = req.method === 'POST' || req.method === 'DELETE' ? await bodyOf(req) : undefined;
  const key = incomingKey || data.apiKey;
  res.setHeader('x-davudov-auth', 'client-key');
  // The catalog's descriptions are public; everything else needs a key.
  if (!key && !/^\/catalog(\/|$)/.test(pathname)) return refuse(401, 'data_key_missing', KEY_MISSING);
  return callUpstream(req, res, pathname + url.search, data, key, body);
}

interface CapabilityCall {
  kind: 'list' | 'invoke-by-body' | 'invoke' | 'one';
  id: string;
}

function capabilityCall(pathname: string): CapabilityCall | null {
  const [, first, id, last, more] = pathname.split('/');
  if (first !== 'cap' || !id || more !== undefined) return null;
  if (last === undefined) return { kind: id === 'list' ? 'list' : id === 'invoke' ? 'invoke-by-body' : 'one', id };
  return last === 'invoke' ? { kind: 'invoke', id } : null;
}

/** The old capability entry, translated into the data service's own. */
async function answerCapability(
  req: IncomingMessage,
  res: ServerResponse,
  url: URL,
  data: DataSettings,
  call: CapabilityCall,
  key: string,
): Promise<Reply> {
  res.setHeader('x-davudov-auth', 'client-key');
  if (!key) return refuse(401, 'data_key_missing', KEY_MISSING);
  const body = req.method === 'POST' ? await bodyOf(req) : undefined;
  const ask = (path: string, content: unknown) => callUpstream(req, res, path + url.search, data, key, content);
  if (call.kind === 'list') return ask(CAPABILITIES, body);
  if (call.kind === 'invoke') return ask(`${CAPABILITIES}/${call.id}/invoke`, body);
  if (call.kind === 'invoke-by-body') {
    const capId = textOf(asRecord(body).capId);
    if (!capId) return refuse(400, 'capId_required', '缺 capId');
    return ask(`${CAPABILITIES}/${encodeURIComponent(capId)}/invoke`, asRecord(body).params || {});
  }
  const list = await ask(CAPABILITIES, body);
  const found = asRecord(list.body);
  return list.status === 200 && found.code === 0 ? pickCapability(found.data, decoded(call.id)) : list;
}

function pickCapability(data: unknown, id: string): Reply {
  const entry = recordsIn(asRecord(data).capabilities).find((one) => one.id === id || one.tool === id);
  return entry
    ? { status: 200, body: successOf(entry) }
    : { status: 404, body: { code: 4404, message: `capability_not_found: ${id}` } };
}

function decoded(segment: string): string {
  try {
    return decodeURIComponent(segment);
  } catch {
    return segment;
  }
}

/** The data service itself takes 1 MiB. */
const LARGEST_BODY = 4 << 20;

/** The JSON body; an empty or damaged one counts as none. */
async function bodyOf(req: IncomingMessage): Promise<unknown> {
  return parseJson((await readBody(req, LARGEST_BODY)).toString('utf8'));
}

/**
 * One exchange with the data service, which sees nothing of the caller but method and body. A slow answer may take its
 * time as long as it keeps coming.
 */
async function callUpstream(
  req: IncomingMessage,
  res: ServerResponse,
  path: string,
  data: DataSettings,
  key: string,
  body: unknown,
): Promise<Reply> {
  const text = JSON.stringify(body) ?? '';
  const headers = {
    ...Object.fromEntries(Object.keys(req.headers).map((name) => [name, null])),
    accept: 'application/json',
    'content-type': text ? 'application/json' : null,
    'x-data-api-key': key || null,
  };
  let status: number;
  let answer: string;
  try {
    const target = new URL(path, new URL(data.base).origin);
    const reply = await forwardRequest(req, res, target, { headers, body: Buffer.from(text), timeoutMs: 15_000 });
    status = reply.statusCode ?? 502;
    answer = (await readBody(reply)).toString('utf8');
  } catch (error) {
    const message = `数据资产服务不可达（${data.base}）：${transportCode(error)}`;
    return refuse(503, 'data_service_unreachable', message);
  }
  const json = parseJson(answer);
  return json ? { status, body: json } : refuse(status, 'bad_upstream_response', '数据资产服务返回了非 JSON 响应');
}
