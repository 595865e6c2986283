import type { OutgoingHttpHeaders } from 'node:http';
import path from 'node:path';
import { isFile, Refusal, resolveInside } from '#common';
import { PREVIEW_CSP } from '#contracts/app-pages';
import { contentType } from '#server';
import { isFolder, type WorkspaceApp } from './folders.ts';
import { revisionFolder } from './revisions.ts';

/** What the preview shows or runs; all else is only handed out. */
const SHOWN = new Set(['.html', '.js', '.mjs', '.css', '.json', '.png', '.jpg', '.jpeg', '.svg']);

/** One file of an app as it stands, or as a revision has kept it. */
export function previewFile(app: WorkspaceApp, wanted: { path?: string; rev?: string }): string {
  const folder = wanted.rev ? keptIn(app, wanted.rev) : app.folder;
  const file = resolveInside(folder, (wanted.path || 'app.json').replace(/^[/\\]+/, ''));
  if (!file) throw new Refusal('outside_app');
  if (!isFile(file)) throw new Refusal('not_found');
  return file;
}

function keptIn(app: WorkspaceApp, rev: string): string {
  const folder = /^\d+$/.test(rev) && Number(rev) > 0 ? revisionFolder(app, Number(rev)) : '';
  if (folder && isFolder(folder)) return folder;
  throw new Refusal('revision_not_found');
}

export function previewHeaders(file: string): OutgoingHttpHeaders {
  const ending = path.extname(file).toLowerCase();
  const shown = SHOWN.has(ending) ? contentType(file) : 'application/octet-stream';
  return {
    'content-type': ending === '.ets' ? 'text/plain; charset=utf-8' : shown,
    'cache-control': 'no-store',
    // A script may run as a worker, or write into whatever file of the app a frame shows: none goes without the policy.
    // Opened on its own, a picture must not run scripts on the gateway's origin.
    'content-security-policy': ending === '.svg' ? `sandbox; ${PREVIEW_CSP}` : PREVIEW_CSP,
  };
}
