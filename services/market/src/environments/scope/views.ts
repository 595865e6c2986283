import { ENV_TYPES, type PublicVm } from '#contracts/environments';
import type { EnvOwner, EnvTypeGroup, MyEnvGroup, MyEnvRow, MyEnvsView } from '#contracts/market-environments';
import type { AppOwnership } from '../../apps/owners.ts';
import type { EnvScopeIdentity } from './identity.ts';

/** What an environment is for is chosen by a person, never worked out. */
export const ENV_TYPE_SPEC: MyEnvsView['envTypeSpec'] = {
  values: ENV_TYPES,
  default: 'test',
  source: 'manual',
  inferred: false,
  prodRequiresConfirm: true,
};

/** One environment. `app` is the app that it names, as the market knows it. */
export function viewOf(vm: PublicVm, app: AppOwnership | undefined): MyEnvRow {
  return {
    envId: vm.id,
    name: vm.name,
    appId: vm.appId ?? null,
    appName: vm.appName || app?.appName || null,
    appVersion: vm.appVersion ?? null,
    envType: vm.envType ?? null,
    envTypeSource: vm.envTypeSource ?? null,
    status: vm.status || 'unknown',
    port: vm.port ?? null,
    hostId: vm.hostId ?? null,
    cpu: vm.cpu ?? null,
    memMB: vm.memMB ?? null,
    diskGB: vm.diskGB ?? null,
    createdAt: vm.createdAt ?? null,
    deployedBy: vm.deployedBy ?? null,
    deployedAt: vm.deployedAt ?? null,
    snapshots: vm.snapshots?.length ?? 0,
    owner: environmentOwner(vm, app),
    healthy: vm.status === 'running',
  };
}

/** The environment's own owner wins over its app's. */
function environmentOwner(vm: PublicVm, app: AppOwnership | undefined): EnvOwner {
  const ownerId = vm.ownerId || app?.ownerId || null;
  return {
    ownerId,
    name: vm.ownerName || app?.ownerName || null,
    email: vm.ownerEmail || app?.ownerEmail || null,
    unowned: !ownerId,
    source: vm.ownerId ? 'env' : ownerId ? 'app_backfill_pending' : 'unowned',
  };
}

/** Nobody's environments are for those alone who see all. */
export function isVisible({ owner }: MyEnvRow, { scope, devId }: EnvScopeIdentity): boolean {
  return scope === 'all' || (devId !== null && owner.ownerId === devId);
}

export function summaryOf(rows: MyEnvRow[]): MyEnvsView['summary'] {
  const byType = Object.entries(Object.groupBy(rows, typeGroup)).map(([type, some]) => [type, some.length]);
  return {
    total: rows.length,
    running: rows.filter(({ healthy }) => healthy).length,
    byType: Object.fromEntries(byType),
    unowned: rows.filter(({ owner }) => owner.unowned).length,
  };
}

/** By app, in the order of their first environments. */
export function groupsOf(rows: MyEnvRow[]): MyEnvGroup[] {
  return [...Map.groupBy(rows, ({ appId }) => appId)].map(([appId, envs]) => ({
    appId,
    appName: envs[0]!.appName,
    owner: envs[0]!.owner,
    envs,
    envCount: envs.length,
    types: [...new Set(envs.map(typeGroup))],
  }));
}

const typeGroup = ({ envType }: MyEnvRow): EnvTypeGroup => envType ?? 'unclassified';
