import type { ReleaseAdminView, ReleaseAuditEntry, ReviewGate } from '#contracts/releases';
import type { Reply } from '#kit';
import { session } from './session.ts';

export type Release = ReleaseAdminView;

const ADMIN = '/release/api/v1/admin';

export const addressOf = (version: string) => `${ADMIN}/releases/${encodeURIComponent(version)}`;

export interface ReleaseList {
  releases: Release[];
  gates: ReviewGate[];
}

export async function listReleases(signal: AbortSignal): Promise<ReleaseList | Reply<unknown>> {
  const reply = await session.request(`${ADMIN}/releases`, { signal });
  return reply.ok ? reply.body : reply;
}

export async function listAudit(signal: AbortSignal): Promise<ReleaseAuditEntry[] | Reply<unknown>> {
  const reply = await session.request(`${ADMIN}/audit?limit=100`, { signal });
  return reply.ok ? reply.body.items : reply;
}

export type Step = 'submit' | 'review' | 'offline' | 'republish' | 'supersede';

export function take(step: Step, version: string, body: object): Promise<Reply<unknown>> {
  return session.request(`${addressOf(version)}/${step}`, { body });
}

export function remove(version: string, actor: string): Promise<Reply<unknown>> {
  return session.request(`${addressOf(version)}?actor=${encodeURIComponent(actor)}`, { method: 'DELETE' });
}
