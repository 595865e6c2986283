import type { IncomingMessage, ServerResponse } from 'node:http';
import { asRecord, parseJson, transportCode } from '#common';
import { isKeyEnded } from '#contracts/dataauth';
import type { ServicesConfig } from '#contracts/services';
import { forwardRequest, readBody } from '#server';
import { renewDataKey } from '../accounts/data-key.ts';
import { statusForm } from '../http.ts';
import type { Credential } from './credential.ts';

/** What the data service said, or would have. */
export interface Reply {
  status: number;
  body: unknown;
  /** What came, to be sent on as it is: an id in it may have more digits than a number here can hold. */
  raw?: { headers: Record<string, string>; bytes: Buffer };
}

export function refuse(status: number, reason: string, message: string): Reply {
  return { status, body: statusForm.refusal({ status, reason, message }) };
}

/** A request on its way to the data service. */
export interface Errand {
  req: IncomingMessage;
  res: ServerResponse;
  url: URL;
  data: ServicesConfig['data'];
  credential: Credential;
}

const SILENCE_MS = 15_000;

/**
 * Asks the data service, which sees nothing of the caller but method and body. `text` is the body's JSON. When the
 * client's own key has ended, the question is put once more with the present one.
 */
export async function askDataService(errand: Errand, path: string, text = ''): Promise<Reply> {
  const reply = await exchange(errand, path, text);
  const isOwnKey = errand.data.apiKey && errand.credential.headers['x-data-api-key'] === errand.data.apiKey;
  if (!isOwnKey || !isKeyEnded(asRecord(reply.body).reason)) return reply;
  const key = await renewDataKey(errand.data);
  return key
    ? exchange({ ...errand, credential: { ok: true, headers: { 'x-data-api-key': key } } }, path, text)
    : reply;
}

/** A slow answer may take its time as long as it keeps coming. */
async function exchange({ req, res, url, data, credential }: Errand, path: string, text: string): Promise<Reply> {
  // Connectors show a pass of their own in addition to a key.
  const pass = /^\/connectors(\/|$)/.test(path) ? ['x-connector-token'] : [];
  const headers = {
    accept: 'application/json',
    ...(text && { 'content-type': 'application/json' }),
    ...credential.headers,
  };
  let reply: IncomingMessage;
  let bytes: Buffer;
  try {
    const target = new URL(path + url.search, new URL(data.base).origin);
    const options = { pass, headers, body: Buffer.from(text), timeoutMs: SILENCE_MS };
    reply = await forwardRequest(req, res, target, options);
    bytes = await readBody(reply);
  } catch (error) {
    const message = `数据资产服务不可达（${data.base}）：${transportCode(error)}`;
    return refuse(503, 'data_service_unreachable', message);
  }
  return read(reply, bytes, path);
}

function read({ statusCode: status = 502, headers }: IncomingMessage, bytes: Buffer, path: string): Reply {
  const { 'content-disposition': disposition = '', 'content-type': type = 'application/octet-stream' } = headers;
  if (path === '/catalog/gaps' && status >= 200 && status < 300 && /^attachment\b/i.test(disposition)) {
    return {
      status,
      body: null,
      raw: { headers: { 'content-type': type, 'content-disposition': disposition }, bytes },
    };
  }
  const body = parseJson(bytes.toString('utf8'));
  if (!body) return refuse(status, 'bad_upstream_response', '数据资产服务返回了非 JSON 响应');
  return { status, body, raw: { headers: { 'content-type': 'application/json; charset=utf-8' }, bytes } };
}
