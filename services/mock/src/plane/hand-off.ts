import type { IncomingMessage, ServerResponse } from 'node:http';
import { asRecord, parseJson, recordsIn, textOf, unescaped } from '#common';
import { openCapabilities } from '#contracts/data-service';
import type { ServicesConfig } from '#contracts/services';
import { readBody, SANDBOXED } from '#server';
import { sendJson, successOf } from '../http.ts';
import { credentialFor } from './credential.ts';
import { askDataService, type Errand, type Reply, refuse } from './data-service.ts';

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
const CAPABILITIES = openCapabilities.path;
const KEY_MISSING =
  '还没有数据服务 KEY：请登录Tarnello 账号（左下「去登录」，登录后自动领取），或到「设置 → 工程与服务」填 DataAPIKEY';

export function isDataPlanePath(pathname: string): boolean {
  return FORWARD.test(pathname) || [...MOVED, ...LEGACY].some(([path]) => path.test(pathname));
}

/**
 * Hands the data plane to the configured data asset service and adds what pages never see: the token of the app that
 * asks, or the client's key. Authorization, scopes, audit and approvals all happen there. False when the path is none of
 * the data plane's.
 */
export async function handleDataPlane(
  req: IncomingMessage,
  res: ServerResponse,
  url: URL,
  data: ServicesConfig['data'],
): Promise<boolean> {
  if (!isDataPlanePath(url.pathname)) return false;
  const { status, body, raw } = await answer(req, res, url, data);
  if (!raw) sendJson(res, status, body);
  else {
    const { headers, bytes } = raw;
    res.writeHead(status, { ...SANDBOXED, ...headers, 'content-length': bytes.length }).end(bytes);
  }
  return true;
}

async function answer(
  req: IncomingMessage,
  res: ServerResponse,
  url: URL,
  data: ServicesConfig['data'],
): Promise<Reply> {
  const { pathname } = url;
  const moved = MOVED.find(([path]) => path.test(pathname));
  if (moved) {
    const place = `管理入口：${data.base}/data/admin/`;
    return refuse(410, 'moved_to_data_service', `${moved[1]}已迁到数据资产服务，客户端不再提供。${place}`);
  }
  const call = capabilityCall(pathname);
  const legacy = LEGACY.find(([path]) => path.test(pathname));
  if (legacy && !call) return refuse(410, 'legacy_path_removed', `旧路径 ${pathname} 已废弃，请改用：${legacy[1]}`);

  const sent = textOf(req.headers['x-data-api-key']);
  // At the old entry, the client's own identity wins over a key that an old page or script still sends.
  const credential = await credentialFor(req, res, call ? data.apiKey || sent : sent || data.apiKey);
  if (!credential.ok) return refuse(credential.status || 401, credential.reason, credential.message);
  // The catalog's descriptions are public; everything else needs a key.
  const isOpen = /^\/catalog(\/|$)/.test(pathname);
  if (!isOpen && Object.keys(credential.headers).length === 0) return refuse(401, 'data_key_missing', KEY_MISSING);

  const errand = { req, res, url, data, credential };
  if (call) return askCapability(errand, call);
  return askDataService(errand, pathname, await bodyOf(req, ['POST', 'DELETE']));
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
async function askCapability(errand: Errand, call: CapabilityCall): Promise<Reply> {
  const body = await bodyOf(errand.req, ['POST']);
  if (call.kind === 'list') return askDataService(errand, CAPABILITIES, body);
  if (call.kind === 'invoke') return askDataService(errand, `${CAPABILITIES}/${call.id}/invoke`, body);
  if (call.kind === 'invoke-by-body') {
    const { capId, params } = asRecord(parseJson(body));
    const id = textOf(capId);
    if (!id) return refuse(400, 'capId_required', '缺 capId');
    if (/^\.\.?$/.test(id)) return notFound(id); // in a path they lead to other entries
    return askDataService(errand, `${CAPABILITIES}/${encodeURIComponent(id)}/invoke`, JSON.stringify(params || {}));
  }
  const list = await askDataService(errand, CAPABILITIES, body);
  const found = asRecord(list.body);
  return list.status === 200 && found.code === 0 ? pickCapability(found.data, unescaped(call.id) ?? call.id) : list;
}

function pickCapability(data: unknown, id: string): Reply {
  const entry = recordsIn(asRecord(data).capabilities).find((one) => one.id === id || one.tool === id);
  return entry ? { status: 200, body: successOf(entry) } : notFound(id);
}

function notFound(id: string): Reply {
  return { status: 404, body: { code: 4404, message: `capability_not_found: ${id}` } };
}

/** The data service itself takes 1 MiB. */
const LARGEST_BODY = 4 << 20;

/** The JSON text that comes with some methods; a damaged one counts as none. */
async function bodyOf(req: IncomingMessage, methods: string[]): Promise<string> {
  if (!methods.includes(req.method ?? '')) return '';
  const text = (await readBody(req, LARGEST_BODY)).toString('utf8');
  return parseJson(text) === undefined ? '' : text;
}
