import { asRecord, recordsIn } from '#common';
import { listVms, type PublicVm } from '#contracts/environments';
import { RelayedRefusal } from '#server';
import type { EnvironmentClient, EnvironmentReply } from './client.ts';

/** Pages wait for these reads. */
export const ENV_TIMEOUT_MS = 1500;

/** Every environment that there is. A reply that lists none isn't taken for one about no environments. */
export async function readEnvironments(
  environments: Pick<EnvironmentClient, 'read'>,
  limitMs = ENV_TIMEOUT_MS,
): Promise<EnvironmentReply<PublicVm[]>> {
  const reply = await environments.read(listVms, {}, {}, limitMs);
  if (!reply.ok) return { ...reply, data: null };
  const { vms } = asRecord(reply.data);
  if (!Array.isArray(vms)) return { ...reply, ok: false, status: 0, data: null, reason: 'env_bad_payload' };
  return { ...reply, data: recordsIn(vms) as unknown as PublicVm[] };
}

/** The same for a page; refuses in the caller's words when the service can't tell. */
export async function allEnvironments(environments: EnvironmentClient, message: string): Promise<PublicVm[]> {
  const reply = await readEnvironments(environments);
  if (reply.data) return reply.data;
  throw environmentsAway(reply, message);
}

export function environmentsAway(
  { status, reason }: Pick<EnvironmentReply<unknown>, 'status' | 'reason'>,
  message: string,
): RelayedRefusal {
  if (reason === 'env_not_configured') return new RelayedRefusal(503, reason, message);
  // a lower status would be taken for the caller's own fault, and 401 for an ended session
  return new RelayedRefusal(status >= 500 ? status : 502, 'env_unreachable', message);
}
