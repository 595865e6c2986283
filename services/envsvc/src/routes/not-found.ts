/*
 * Makes, but doesn't throw, the refusal for an unmapped path, without its query.
 */
import type { IncomingMessage } from 'node:http';
import { Refusal } from '#common';
import { requestedUrl } from '#server';

export function notFound(req: IncomingMessage): Refusal {
  return new Refusal('not_found', `未映射路径：${req.method} ${requestedUrl(req)?.pathname}`);
}
