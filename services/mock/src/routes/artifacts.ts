import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http';
import { isLoopbackAddress, sameSecret, textOf } from '#common';
import type { LocateReply } from '#contracts/outcomes';
import { contentType, type RouteContext, type RouteSpec, requestedRange, sendFile } from '#server';
import { rawRoute, sendJson, successOf } from '../http.ts';
import {
  type ArtifactRefusal,
  artifactMeta,
  FILE_MISSING,
  type FoundArtifact,
  findArtifact,
  type Outcome,
  PREVIEW_TEXT_LIMIT,
  previewPage,
  shortenedText,
} from '../outcomes/artifact-access.ts';
import { cleanUpArtifacts } from '../outcomes/artifact-cleanup.ts';

export const routes: RouteSpec[] = [
  rawRoute('GET', '/artifacts/:id', describe),
  rawRoute('GET', '/artifacts/:id/content', download),
  rawRoute('GET', '/artifacts/:id/preview', preview),
  rawRoute('GET', '/artifacts/:id/locate', locate),
  rawRoute('POST', '/artifacts/cleanup', cleanUp),
];

type Refusal = { code: ArtifactRefusal['code'] | 'bad_range' | 'forbidden' | 'locate_disabled'; message: string };

const STATUS_BY_CODE: Partial<Record<Refusal['code'], number>> = {
  artifact_not_found: 404,
  artifact_file_missing: 404,
  store_unavailable: 503,
  too_large: 413,
  unsupported_type: 415,
  bad_range: 416,
  forbidden: 403,
  locate_disabled: 403,
  session_not_found: 404,
};

function refuse(res: ServerResponse, { code, message }: Refusal, headers?: OutgoingHttpHeaders): void {
  sendJson(res, STATUS_BY_CODE[code] ?? 400, { code, message }, headers);
}

function answer(res: ServerResponse, outcome: Outcome<unknown>): void {
  if (outcome.ok) sendJson(res, 200, outcome.data);
  else refuse(res, outcome);
}

async function describe({ res, params }: RouteContext): Promise<void> {
  const found = await findArtifact(params.id!, Number.POSITIVE_INFINITY);
  answer(res, found.ok ? await artifactMeta(found) : found);
}

async function download({ req, res, params }: RouteContext): Promise<void> {
  const found = await findArtifact(params.id!);
  if (!found.ok) return refuse(res, found);
  const headers = fileHeaders(found, 'attachment');
  const asked = req.headers.range?.trim();
  const range = requestedRange(asked, found.file.size);
  if (!asked || (range && range !== 'unsatisfiable')) return sendArtifact(req, res, found, headers);
  const message = '请求的字节区间不合法（只支持单区间 bytes=start-end）';
  refuse(
    res,
    { code: 'bad_range', message },
    {
      ...headers,
      'content-type': 'application/json; charset=utf-8',
      'accept-ranges': 'bytes',
      'content-range': `bytes */${found.file.size}`,
    },
  );
}

async function preview({ req, res, params, query }: RouteContext): Promise<void> {
  const found = await findArtifact(params.id!);
  if (!found.ok) return refuse(res, found);
  const { kind } = found.file;
  if (kind === 'archive' || kind === 'office') {
    return refuse(res, { code: 'unsupported_type', message: '这个文件类型不允许预览（zip / Office 请下载后打开）' });
  }
  const isText = kind !== 'image' && kind !== 'pdf';
  if (isText && ('offset' in query || 'limit' in query)) return answer(res, await previewPage(found, query));
  const headers = fileHeaders(found, 'inline');
  if (isText && found.file.size > PREVIEW_TEXT_LIMIT) return sendShortened(res, found, headers);
  await sendArtifact(req, res, found, headers);
}

async function sendShortened(res: ServerResponse, found: FoundArtifact, headers: OutgoingHttpHeaders): Promise<void> {
  const text = await shortenedText(found);
  if (!text.ok) return refuse(res, text);
  res.writeHead(200, {
    ...headers,
    'content-length': text.data.length,
    'x-artifact-truncated': '1',
    'access-control-expose-headers': 'x-artifact-truncated',
  });
  res.end(text.data);
}

async function sendArtifact(
  req: IncomingMessage,
  res: ServerResponse,
  { realPath }: FoundArtifact,
  headers: OutgoingHttpHeaders,
): Promise<void> {
  if (!(await sendFile(req, res, realPath, headers))) refuse(res, FILE_MISSING);
}

/** By the file's own type: what a record says of it decides nothing. */
function fileHeaders({ file }: FoundArtifact, disposition: 'inline' | 'attachment'): OutgoingHttpHeaders {
  return {
    'content-type': file.kind === 'archive' ? 'application/octet-stream' : contentType(file.name),
    'content-disposition': `${disposition}; ${fileNames(file.name)}`,
    'cache-control': 'private, no-store',
    'x-content-type-options': 'nosniff',
  };
}

function fileNames(name: string): string {
  const plain = name.replace(/[^\x20-\x7e]/g, '_').replace(/["\\]/g, '_');
  const encoded = encodeURIComponent(name.isWellFormed() ? name : 'artifact').replace(
    /['()*]/g,
    (mark) => `%${mark.charCodeAt(0).toString(16).toUpperCase()}`,
  );
  return `filename="${plain}"; filename*=UTF-8''${encoded}`;
}

/** Tells the desktop host, which holds the token, where a file lies. No page ever learns it. */
async function locate({ req, res, params }: RouteContext): Promise<void> {
  const token = process.env.DAVUDOV_LOCAL_TOKEN;
  if (!token) return refuse(res, { code: 'locate_disabled', message: '本机打开能力未启用（Web 形态不支持）' });
  if (!isLoopbackAddress(req.socket.remoteAddress)) {
    return refuse(res, { code: 'forbidden', message: '只允许本机调用' });
  }
  if (!sameSecret(textOf(req.headers['x-davudov-local-token']), token)) {
    return refuse(res, { code: 'forbidden', message: '没有权限定位本机文件' });
  }
  const found = await findArtifact(params.id!, Number.POSITIVE_INFINITY);
  if (!found.ok) return refuse(res, found);
  const reply: LocateReply = { code: 0, id: found.id, absPath: found.realPath, name: found.file.name };
  sendJson(res, 200, reply);
}

async function cleanUp({ res, body }: RouteContext): Promise<void> {
  const outcome = await cleanUpArtifacts(textOf(body?.sessionId));
  if (outcome.ok) sendJson(res, 200, successOf(outcome.data));
  else refuse(res, outcome);
}
