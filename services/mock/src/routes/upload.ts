import { ATTACHMENT_KINDS } from '#contracts/chat';
import { readWorkspaceDir } from '#profile';
import type { RouteContext, RouteSpec } from '#server';
import { ACAO, rawRoute } from '../http.ts';
import { type Answer, answerRoute, refuse, sendAnswer, success } from '../plane/answer.ts';
import { readUpload, storeUpload, UPLOAD_MAX_BYTES } from '../uploads/uploads.ts';

export const routes: RouteSpec[] = [
  answerRoute('POST', '/upload', store),
  // Image and video elements of a page cannot send an authorization header.
  { ...rawRoute('GET', '/uploads/:name', serve), public: true },
  answerRoute('GET', '/upload/limits', () => success(limits())),
];

const REFUSAL_STATUS = { empty_file: 400, too_large: 413, write_failed: 500 };

async function store({ body }: RouteContext): Promise<Answer> {
  const [name, mime, dataBase64] = [body?.name, body?.mime, body?.dataBase64].map((value) =>
    typeof value === 'string' ? value : '',
  ) as [string, string, string];
  const stored = await storeUpload({ name, mime, dataBase64 });
  if (stored.ok) return success(stored.data);
  const { error, detail } = stored;
  return refuse(REFUSAL_STATUS[error], detail ? `${error}: ${detail}` : error);
}

async function serve({ res, params }: RouteContext): Promise<void> {
  const file = await readUpload(params.name ?? '');
  if (!file) return sendAnswer(res, refuse(404, 'not_found'));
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
