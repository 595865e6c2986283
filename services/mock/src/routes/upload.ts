/*
 * Takes in files as base64 inside a JSON body, gives them back by name, and tells the page the
 * limits.
 */
import { ATTACHMENT_KINDS } from '#contracts/chat';
import * as calls from '#contracts/uploads';
import { readWorkspaceDir } from '#profile';
import { type Answer, answer, type RouteContext, route, routeGroup, serve } from '#server';
import { featureForm } from '../http.ts';
import { readUpload, storeUpload, UPLOAD_MAX_BYTES } from '../uploads/uploads.ts';

/** The largest file as base64, and its name. */
const UPLOAD_BODY_MAX = 34 << 20;

/**
 * Base64 turns 3 bytes into 4 characters, so the body limit of 34 MiB leaves room for files of
 * about 25 MiB.
 */
export const routes = routeGroup({ envelope: featureForm }, [
  serve(calls.uploadFile, { limit: UPLOAD_BODY_MAX }, ({ body }) =>
    storeUpload({ name: wordsOf(body?.name), mime: wordsOf(body?.mime), dataBase64: wordsOf(body?.dataBase64) }),
  ),
  // Image and video elements of a page cannot send an authorization header.
  route('GET', '/uploads/:name', { public: true }, showFile),
  route('GET', '/upload/limits', {}, limits),
]);

function wordsOf(value: unknown): string {
  // Other types become empty and are not converted: a name of 7 arrives as an empty string, not as
  // "7".
  return typeof value === 'string' ? value : '';
}

async function showFile({ params }: RouteContext): Promise<Answer> {
  const { bytes, type, download } = await readUpload(params.name!);
  const headers = { 'content-type': type, 'cache-control': 'private, max-age=3600' };
  // Without the extra header a browser may show the file in place; readUpload decides which files
  // must be saved instead.
  return answer({ headers: download ? { ...headers, 'content-disposition': 'attachment' } : headers, body: bytes });
}

function limits() {
  return { maxMB: UPLOAD_MAX_BYTES / 1_048_576, kinds: ATTACHMENT_KINDS, workspace: readWorkspaceDir() };
}
