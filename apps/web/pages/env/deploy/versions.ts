import type { VersionRow } from '#contracts/market-apps';
import type { AppReleaseView } from '#contracts/market-releases';
import { latest } from '#kit';
import { appRelease, appVersions } from '../../data/apps/environments.ts';
import { httpError } from '../faults.ts';
import type { DeployState } from './deploy-state.ts';

const newest = latest();

/** Reads which versions there are; the one that is chosen stays as long as it is offered. */
export async function loadVersions(deploy: DeployState, update: () => void): Promise<void> {
  const signal = newest();
  const appId = deploy.appId.trim();
  Object.assign(deploy, { versionsLoading: appId !== '', versionsError: '', versionsAll: [], versions: [] });
  deploy.release = undefined;
  update();
  if (!appId) return;
  const [list, release] = await Promise.all([appVersions(appId, signal), appRelease(appId, signal)]);
  if (signal.aborted) return; // another app's are asked for by now
  deploy.versionsLoading = false;
  deploy.versionsError = list.ok ? '' : `版本接口：${httpError(list)}`;
  deploy.release = release.data;
  deploy.versionsAll = list.data?.versions ?? [];
  deploy.versions = offeredVersions(deploy.versionsAll, deploy.release, deploy.env.envType);
  // Without a list the version is written by hand, and what stands there stays.
  if (list.ok && !deploy.versions.some(({ version }) => version === deploy.version)) {
    deploy.version = deploy.versions[0]?.version ?? '';
  }
  update();
}

/** Before production only what has come as far as the review runs, or is there for trying out. */
export function offeredVersions(
  all: VersionRow[],
  release: AppReleaseView | undefined,
  envType: string | null,
): VersionRow[] {
  if (envType !== 'staging') return all.filter(({ status }) => status !== 'offline');
  return all.filter(
    ({ status, version }) => status === 'review' || status === 'published' || version === release?.trial.version,
  );
}
