import { ATTACHMENT_KINDS } from '#contracts/chat';
import type { UploadResult } from '#contracts/uploads';
import { readWorkspaceDir } from '#profile';
import { type Answer, answer, type RouteContext, route, routeGroup } from '#server';
import { featureForm } from '../http.ts';
import { readUpload, storeUpload, UPLOAD_MAX_BYTES } from '../uploads/uploads.ts';

/** The largest file as base64, and its name. */
const UPLOAD_BODY_MAX = 34 << 20;

export const routes = routeGroup({ envelope: featureForm }, [
  route('POST', '/upload', { limit: UPLOAD_BODY_MAX }, store),
  // Image and video elements of a page cannot send an authorization header.
  route('GET', '/uploads/:name', { public: true }, serve),
  route('GET', '/upload/limits', {}, limits),
]);

function store({ body }: RouteContext): Promise<UploadResult> {
  const [name, mime, dataBase64] = [body?.name, body?.mime, body?.dataBase64].map((value) =>
    typeof value === 'string' ? value : '',
  ) as [string, string, string];
  return storeUpload({ name, mime, dataBase64 });
}

async function serve({ params }: RouteContext): Promise<Answer> {
  const { bytes, type, download } = await readUpload(params.name!);
  const headers = { 'content-type': type, 'cache-control': 'private, max-age=3600' };
  return answer({ headers: download ? { ...headers, 'content-disposition': 'attachment' } : headers, body: bytes });
}

function limits() {
  return { maxMB: UPLOAD_MAX_BYTES / 1_048_576, kinds: ATTACHMENT_KINDS, workspace: readWorkspaceDir() };
}
