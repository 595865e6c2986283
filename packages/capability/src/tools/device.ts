/*
 * Calls a device capability over HTTP and words the outcome for the model. The settings decide the
 * target and the identity; a call refused because the client's own key has ended gets one more
 * attempt through the gateway. The reply is then sorted in a fixed order: no connection, no JSON,
 * a refusal, a write held for approval, and last a result to summarize. A write whose outcome is
 * unknown carries a warning to check the device first.
 */
import { asRecord, cutUnits, type FetchResult, fetchJson, isRecord, parseJson, textOf } from '#common';
import { requestOf } from '#contracts/call';
import { callCapability, WRITE_IN_DOUBT } from '#contracts/capability';
import { invokeCapability } from '#contracts/data-service';
import { isKeyEnded } from '#contracts/dataauth';
import { approvalToolPayload } from '../tool-payload.ts';
import { summarize } from './device-summary.ts';
import { fail, type ToolArguments, type ToolResult, texts } from './result.ts';
import type { ToolSettings } from './settings.ts';

/**
 * Failure texts compare against this id, because a lost reply matters for a change and not for a
 * read.
 */
const WRITE = 'device.set_property';
/** The capability behind each device tool. */
export const CAP_OF: ReadonlyMap<unknown, string> = new Map([
  ['device_list', 'device.list'],
  ['device_get_properties', 'device.get_properties'],
  ['device_get_attributes', 'device.get_attributes'],
  ['device_get_operation_status', 'device.get_operation_status'],
  ['device_set_property', WRITE],
]);

const CALL_LIMIT_MS = 25_000;
const NOT_CONFIGURED = 'data_service_not_configured';
const SIGN_IN_HINT = '请登录Tarnello 账号，或在 设置 → 工程与服务 填写数据服务地址与 DataAPIKEY';

/** Calls a capability. Whether the app may, and whether the call waits for approval, is decided where it is served. */
export async function callDeviceTool(
  settings: ToolSettings,
  capabilityId: string,
  given: ToolArguments,
): Promise<ToolResult> {
  // A text that reads as JSON is sent as that value, so 'true' becomes `true`; other texts are
  // sent unchanged.
  const { value } = given;
  // the schema asks for one type alone, a text
  const args = typeof value === 'string' ? { ...given, value: parseJson(value) ?? value } : given;
  const reply = await invoke(settings, capabilityId, args);
  // Comes first, because without a connection there is no status or body to judge.
  if (reply.error) return fail(unreachable(settings, capabilityId, reply));
  const { status, json, text } = reply;
  if (!isRecord(json)) {
    // a proxy on the way may have lost the reply to what was carried out
    const doubt = status >= 500 && capabilityId === WRITE ? `；${WRITE_IN_DOUBT}` : '';
    return fail(`接口返回非 JSON（HTTP ${status}）：${cutUnits(text, 200)}${doubt}`);
  }
  // The code in the body decides, not the HTTP status: 200 with code 7 is a refusal, while 202
  // with code 0 is a held write.
  if (json.code !== 0) return fail(refusal(status, json));
  const data = asRecord(json.data);
  // A held write is no failure. It is returned as JSON with the converted arguments, since the
  // approval card is built from it.
  if (data.requiresApproval === true) {
    return texts(JSON.stringify(approvalToolPayload({ data, args, capabilityId, appId: settings.app })));
  }
  const traceId = textOf(data.traceId);
  return texts(summarize(capabilityId, data) + (traceId && `\n（traceId ${traceId.slice(0, 8)}）`));
}

async function invoke(settings: ToolSettings, capabilityId: string, args: ToolArguments): Promise<FetchResult> {
  const reply = await send(settings, capabilityId, args);
  // A key from elsewhere gets no second attempt, and neither does a refusal for another reason.
  if (!settings.target.ownKey || !isKeyEnded(asRecord(reply.json).reason)) return reply;
  // Mode and base change together, because the mode also picks the route in `send`. The rest of
  // the target, its key included, is carried over.
  const byGateway = { ...settings, target: { ...settings.target, mode: 'mock', base: settings.gatewayBase } as const };
  const next = await send(byGateway, capabilityId, args);
  // With no gateway running, the first refusal tells more than a failed connection. Any other
  // outcome of the second attempt replaces it.
  return next.error === 'ECONNREFUSED' ? reply : next;
}

async function send(settings: ToolSettings, capabilityId: string, args: ToolArguments): Promise<FetchResult> {
  const { mode, base } = settings.target;
  const call = mode === 'data' ? invokeCapability : callCapability;
  const { address, ...how } = requestOf(call, { capId: capabilityId }, args);
  const headers = { accept: 'application/json', ...identity(settings) };
  // The parts are simply joined, so the base must not end in a slash.
  return fetchJson(base + address, { headers, timeoutMs: CALL_LIMIT_MS, ...how });
}

/** There was one attempt: a write whose reply got lost may have been carried out. */
function unreachable({ target }: ToolSettings, capabilityId: string, { error, detail }: FetchResult): string {
  const who = target.mode === 'data' ? '数据资产服务' : '客户端网关';
  // A refused connection means the write was not received, so the warning is left out. After a
  // timeout it stays.
  const doubt = capabilityId === WRITE && error !== 'ECONNREFUSED' ? `；${WRITE_IN_DOUBT}` : '';
  return `调用失败（unreachable）：${who}不可达：${detail || error}${doubt}`;
}

function identity({ target, legacyAppId, app }: ToolSettings): Record<string, string> {
  // A key replaces the app id: the two headers are not sent together. The app id is for the
  // gateway, not for the data service.
  if (target.key) return { 'x-data-api-key': target.key };
  return legacyAppId && target.mode === 'mock' ? { 'x-app-id': app } : {};
}

function refusal(status: number, { code, reason, kind, message }: Record<string, unknown>): string {
  const why = textOf(reason) || textOf(kind) || `code ${code}`;
  const words = textOf(message);
  // The sign-in hint fills in when the service sends no words of its own.
  if (why === NOT_CONFIGURED) return `本机未配置数据服务（${NOT_CONFIGURED}）：${words || SIGN_IN_HINT}`;
  return `调用被拒绝（HTTP ${status}，${why}）：${words}`;
}
