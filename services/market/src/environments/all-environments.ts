import type { PublicVm } from '#contracts/environments';
import { RelayedRefusal } from '#server';
import type { EnvironmentClient } from './client.ts';

/** Pages wait for these reads. */
export const ENV_TIMEOUT_MS = 1500;

/** Every environment that there is; refuses in the caller's words when the service can't tell. */
export async function allEnvironments(environments: EnvironmentClient, message: string): Promise<PublicVm[]> {
  const { ok, status, data, reason } = await environments.read<{ vms?: PublicVm[] }>('/env/vms', ENV_TIMEOUT_MS);
  if (ok && Array.isArray(data?.vms)) return data.vms;
  if (reason === 'env_not_configured') throw new RelayedRefusal(503, reason, message);
  // a lower status would be taken for the caller's own fault, and 401 for an ended session
  throw new RelayedRefusal(status >= 500 ? status : 502, 'env_unreachable', message);
}
