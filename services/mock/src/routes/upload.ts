import type { RouteContext, RouteSpec } from '#common';
import { ATTACHMENT_KINDS } from '#contracts/chat';
import { readWorkspaceDir } from '#runtime';
import { ACAO, sendJson, sendOk } from '../http.ts';
import { readUpload, storeUpload, UPLOAD_MAX_BYTES } from '../uploads/uploads.ts';

export const routes: RouteSpec[] = [
  { method: 'POST', path: '/upload', raw: true, handle: store },
  // Image and video elements of a page cannot send an authorization header.
  { method: 'GET', path: '/uploads/:name', raw: true, public: true, handle: serve },
  { method: 'GET', path: '/upload/limits', raw: true, handle: ({ res }) => sendOk(res, limits()) },
];

const REFUSAL_STATUS = { empty_file: 400, too_large: 413, write_failed: 500 };

async function store({ res, body }: RouteContext): Promise<void> {
  const [name, mime, dataBase64] = [body?.name, body?.mime, body?.dataBase64].map((value) =>
    typeof value === 'string' ? value : '',
  ) as [string, string, string];
  const stored = await storeUpload({ name, mime, dataBase64 });
  if (stored.ok) return sendOk(res, stored.data);
  const { error, detail } = stored;
  const status = REFUSAL_STATUS[error];
  sendJson(res, status, { code: 4000 + status, message: detail ? `${error}: ${detail}` : error });
}

async function serve({ res, params }: RouteContext): Promise<void> {
  const file = await readUpload(params.name ?? '');
  if (!file) return sendJson(res, 404, { code: 4404, message: 'not_found' });
  res.writeHead(200, {
    'content-type': file.type,
    'content-length': file.bytes.length,
    'cache-control': 'private, max-age=3600',
    'access-control-allow-origin': ACAO,
    ...(file.download ? { 'content-disposition': 'attachment' } : {}),
  });
  res.end(file.bytes);
}

function limits() {
  return { maxMB: UPLOAD_MAX_BYTES / 1_048_576, kinds: ATTACHMENT_KINDS, workspace: readWorkspaceDir() };
}
