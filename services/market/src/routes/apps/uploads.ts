/*
 * Takes in new versions and removes versions or whole unpublished apps. An upload is checked for
 * permission before its body is read, then streamed to a file in the incoming folder and handed to
 * acceptUpload along with what the headers say. That file is discarded at the end, whether the
 * upload was accepted or not. Both kinds of removal are checked by identity alone and need no
 * body.
 */
import type { IncomingMessage } from 'node:http';
import { Refusal, textOf } from '#common';
import * as calls from '#contracts/market-apps';
import {
  answer,
  BodyTooLarge,
  type ReceivedFile,
  type RouteContext,
  type RouteSpec,
  receiveFile,
  route,
  serve,
} from '#server';
import { acceptUpload } from '../../apps/uploads/accept.ts';
import { requireUpload } from '../../apps/uploads/gate.ts';
import { removeUnpublishedApp, removeVersion } from '../../apps/uploads/removal.ts';
import type { Parts } from '../../parts.ts';
import { TO_WRITE } from '../../people/identities.ts';
import { incomingFolder } from '../../store.ts';

/**
 * Gives the HTTP status for refusal codes that can come from the functions behind these routes.
 * The three routes share it, so a code means the same status in each.
 */
const STATUSES = {
  app_delete_failed: 500,
  app_published: 409,
  data_key_invalid: 400,
  payload_too_large: 413,
  quota_exceeded: 403,
  trust_not_configured: 503,
  version_locked: 409,
  version_not_increasing: 409,
};

/** How new versions of apps come to the market, and how those that were never published go. */
export function uploadRoutes(parts: Parts): RouteSpec[] {
  const { settings, identities } = parts;
  const { dataRoot, maxUpload, devUpload } = settings;
  // Runs before the body is read, and again whenever acceptUpload calls admit. Things may have
  // changed while a long upload was coming in.
  const caller = (ctx: RouteContext) => requireUpload(parts, ctx, ctx.params.appId!, ctx.params.version!);

  return [
    serve(calls.uploadVersion, { caller, body: 'stream', statuses: STATUSES }, async (ctx) => {
      const file = await receive(ctx.req, incomingFolder(dataRoot), maxUpload);
      try {
        // An empty file is refused here, before any of the checks on its content.
        if (file.size === 0) throw new Refusal('empty_body', '请求体为空；请在 body 里放制品原始字节');
        const { appId, version } = ctx.params;
        // The headers are spread last, so a field that headersOf returns would win over one of the
        // same name here.
        const upload = { appId, version, file, writer: ctx.caller, admit: () => caller(ctx), ...headersOf(ctx.req) };
        // The await has to stay inside the try: without it the file would be discarded while it is
        // still being worked on.
        return answer({ status: 201, data: await acceptUpload(parts, upload) });
      } finally {
        file.discard();
      }
    }),
    route(
      'DELETE',
      calls.uploadVersion.path,
      { caller: identities.requireToken, statuses: STATUSES },
      async ({ params }) => {
        const { appId = '', version = '' } = params;
        // The answer calls the result unlisted and is sent once the removal has gone through.
        await removeVersion(dataRoot, appId, version);
        return { appId, version, action: 'unlisted' };
      },
    ),
    serve(
      calls.removeApp,
      { caller: identities.requirePublisher(TO_WRITE), statuses: STATUSES },
      ({ params, caller: publisher }) => removeUnpublishedApp({ dataRoot, appId: params.appId, publisher, devUpload }),
    ),
  ];
}

function headersOf({ headers }: IncomingMessage) {
  const header = (name: string) => textOf(headers[`x-market-${name}`]);
  // The manifest header decides whether this is a native upload. Without it native is null, and
  // the filename and type headers are ignored.
  const manifest = header('manifest');
  // Kind is lowered and falls back to app, so APP and a missing header both give app. Force needs
  // exactly 1; true doesn't count.
  return {
    kind: header('kind').toLowerCase() || 'app',
    signature: header('signature'),
    force: header('force') === '1',
    native: manifest ? { manifest, fileName: header('filename'), type: header('type').toLowerCase() } : null,
  };
}

async function receive(req: IncomingMessage, folder: string, limit: number): Promise<ReceivedFile> {
  try {
    return await receiveFile(req, folder, { limit });
  } catch (error) {
    req.resume(); // the rest is let go by, so that the sender gets to read the answer
    // Just the size limit gets an answer of its own, one that names the limit; other failures go
    // on unchanged.
    if (error instanceof BodyTooLarge) throw new Refusal('payload_too_large', `超过上限 ${limit} 字节`);
    throw error;
  }
}
