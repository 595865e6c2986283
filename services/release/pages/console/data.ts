import { type Call, requestOf } from '#contracts/call';
import * as calls from '#contracts/releases';
import type { Reply } from '#kit';
import { ask } from './ask.ts';
import { session } from './session.ts';

export type Release = calls.ReleaseAdminView;

const send = session.request;

/** Where a build's installer is sent. */
export const addressOf = (version: string) => requestOf(calls.uploadBuild, { version }, null).address;

export const listReleases = (signal: AbortSignal) => ask(calls.listReleases, {}, {}, { send, signal });
export const listAudit = (signal: AbortSignal) => ask(calls.releaseAudit, {}, { limit: 100 }, { send, signal });

/** One step of a release on its road, or back. */
export function take<Sent, Given>(step: Call<Sent, Given>, version: string, sent: Sent): Promise<Reply<Given>> {
  return ask(step, { version }, sent, { send });
}
