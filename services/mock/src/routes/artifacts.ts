/*
 * Gives access to the files that chats produced: their metadata, download, preview, place on disk
 * and cleanup. Every route by id goes through findArtifact first, and what it finds supplies the
 * real path and the file facts for the rest. Download and preview write the response themselves
 * and share fileHeaders and sendArtifact. Locating is kept for the desktop host, which has to pass
 * desktopHost before the handler runs.
 */
import type { OutgoingHttpHeaders } from 'node:http';
import { isLoopbackAddress, Refusal, sameSecret, textOf } from '#common';
import * as calls from '#contracts/outcomes';
import { contentType, type RouteContext, requestedRange, route, routeGroup, sendFile, serve } from '#server';
import { ARTIFACT_PREVIEW_KINDS } from '../chat-artifacts.ts';
import { bareForm, contentDisposition, reasonCodeForm, sendJson } from '../http.ts';
import {
  type FoundArtifact,
  fileMissing,
  findArtifact,
  metaOf,
  previewPage,
  previewText,
} from '../outcomes/artifact-access.ts';
import { cleanUpArtifacts } from '../outcomes/artifact-cleanup.ts';
import * as variables from '../variables.ts';

export const routes = routeGroup({ envelope: bareForm }, [
  route('GET', '/artifacts/:id', {}, async ({ params }) =>
    metaOf(await findArtifact(params.id!, { checkSize: false })),
  ),
  route('GET', '/artifacts/:id/content', { raw: true }, download),
  route('GET', '/artifacts/:id/preview', { raw: true }, preview),
  serve(calls.locateArtifact, { caller: desktopHost }, ({ params }) => locate(params.id)),
  serve(calls.cleanUpArtifacts, { envelope: reasonCodeForm }, ({ body }) => cleanUpArtifacts(body?.sessionId)),
]);

async function download(ctx: RouteContext): Promise<void> {
  const found = await findArtifact(ctx.params.id!);
  const headers = fileHeaders(found, 'attachment');
  const asked = ctx.req.headers.range?.trim();
  // A request without a Range header gets the whole file whatever comes out here. With one, both
  // an unreadable range and one outside the file end in 416.
  const range = requestedRange(asked, found.file.size);
  if (!asked || (range && range !== 'unsatisfiable')) return sendArtifact(ctx, found, headers);
  const message = '请求的字节区间不合法（只支持单区间 bytes=start-end）';
  sendJson(
    ctx.res,
    416,
    { code: 'bad_range', message },
    {
      ...headers,
      'content-type': 'application/json; charset=utf-8',
      'accept-ranges': 'bytes',
      'content-range': `bytes */${found.file.size}`,
    },
  );
}

async function preview(ctx: RouteContext): Promise<void> {
  const { res, params, query } = ctx;
  const found = await findArtifact(params.id!);
  const { kind } = found.file;
  // The kind is checked before anything is sent, so the refusal can still become a normal error
  // answer.
  if (!ARTIFACT_PREVIEW_KINDS.includes(kind)) {
    throw new Refusal('unsupported_type', '这个文件类型不允许预览（zip / Office 请下载后打开）');
  }
  const isText = kind !== 'image' && kind !== 'pdf';
  // The presence of either parameter is enough, even with an empty value, and turns the answer
  // into a JSON page. Images and PDFs ignore both.
  if (isText && ('offset' in query || 'limit' in query)) return sendJson(res, 200, await previewPage(found, query));
  const headers = fileHeaders(found, 'inline');
  if (!isText) return sendArtifact(ctx, found, headers);
  const { text, isCut } = await previewText(found);
  // A script from another origin can read the truncation mark only if it is exposed, so the two
  // headers go together. Neither is sent for a complete text.
  res.writeHead(200, {
    ...headers,
    'content-length': text.length,
    ...(isCut && { 'x-artifact-truncated': '1', 'access-control-expose-headers': 'x-artifact-truncated' }),
  });
  res.end(text);
}

async function sendArtifact(
  { req, res }: RouteContext,
  { realPath }: FoundArtifact,
  headers: OutgoingHttpHeaders,
): Promise<void> {
  // The file can vanish between the lookup and the sending; false from sendFile is therefore
  // answered as a missing file.
  if (!(await sendFile(req, res, realPath, headers))) throw fileMissing();
}

/** By the file's own type: what a record says of it decides nothing. */
function fileHeaders({ file }: FoundArtifact, disposition: 'inline' | 'attachment'): OutgoingHttpHeaders {
  // Archives go out as plain bytes whatever their name says; other kinds get the type that belongs
  // to the file name.
  return {
    'content-type': file.kind === 'archive' ? 'application/octet-stream' : contentType(file.name),
    'content-disposition': contentDisposition(disposition, file.name),
    'cache-control': 'private, no-store',
    'x-content-type-options': 'nosniff',
  };
}

/** The desktop host holds the token. No page ever learns it. */
function desktopHost({ req }: RouteContext): void {
  // The check for a configured token has to come first: without it, a missing header would be
  // compared with a missing token.
  const token = variables.desktopToken();
  if (!token) throw new Refusal('locate_disabled', '本机打开能力未启用（Web 形态不支持）');
  if (!isLoopbackAddress(req.socket.remoteAddress)) throw new Refusal('forbidden', '只允许本机调用');
  if (!sameSecret(textOf(req.headers['x-davudov-local-token']), token)) {
    throw new Refusal('forbidden', '没有权限定位本机文件');
  }
}

async function locate(id: string): Promise<calls.LocateReply> {
  // Leaves out the size check, as the metadata route does; download and preview keep it.
  const { realPath, file } = await findArtifact(id, { checkSize: false });
  return { code: 0, id, absPath: realPath, name: file.name };
}
