/*
 * Joins the machines that the environment service lists with the owners that the market knows, and
 * shows each person their part. A caller first gets an identity, then passes it to the other
 * methods as `who`. Listing filters all the rows by that identity, while reading or acting on a
 * single environment goes through one shared lookup that refuses what the identity can't see. The
 * owner backfill is one object, used both on demand and at the start of each listing.
 */
import { Refusal } from '#common';
import { listSnapshots, type PublicVm, showVm } from '#contracts/environments';
import type { EnvAction, MyEnvsView, MyEnvView } from '#contracts/market-environments';
import { keeperIndex } from './apps/owners.ts';
import type { Deployment } from './apps/release/deployment.ts';
import { allEnvironments, ENV_TIMEOUT_MS, environmentsAway } from './environment-service/all-environments.ts';
import type { EnvironmentClient } from './environment-service/client.ts';
import { createEnvActions } from './environments/scope/actions.ts';
import { type BackfillResult, createOwnerBackfill } from './environments/scope/backfill.ts';
import { createEnvironment } from './environments/scope/create.ts';
import { type EnvScopeIdentity, envScopeIdentities, type FindEnvScopeIdentity } from './environments/scope/identity.ts';
import { ENV_TYPE_SPEC, groupsOf, isVisible, summaryOf, viewOf } from './environments/scope/views.ts';
import type { BackOfficeIdentities } from './people/back-office.ts';
import type { Identities } from './people/identities.ts';

/**
 * Environments as people see them. The environment service knows machines alone; whose they are follows from the apps
 * that the market keeps. Somebody else's environment looks like one that doesn't exist.
 */
export interface EnvScope {
  /**
   * Resolves to null for somebody without any right here, which the caller must handle before
   * using the other methods.
   */
  identity: FindEnvScopeIdentity;
  list(who: EnvScopeIdentity): Promise<MyEnvsView>;
  one(who: EnvScopeIdentity, envId: string): Promise<MyEnvView>;
  create(who: EnvScopeIdentity, body: Record<string, unknown>): Promise<PublicVm | null>;
  act(who: EnvScopeIdentity, envId: string, action: EnvAction, body: Record<string, unknown>): Promise<unknown>;
  backfillOwners(options?: { dryRun?: boolean }): Promise<BackfillResult>;
}

interface Collaborators {
  identities: Identities;
  backOffice: BackOfficeIdentities;
  environments: EnvironmentClient;
  deployment: Deployment;
}

const AWAY = '环境服务不可达，暂不能读取环境';

export function createEnvScope(dataRoot: string, collaborators: Collaborators): EnvScope {
  const { identities, backOffice, environments, deployment } = collaborators;
  const backfill = createOwnerBackfill(dataRoot, environments);
  const { act } = createEnvActions(dataRoot, environments, deployment);

  // Gives both forms: `vm` as the service lists it, which actions take, and `row` with the owner
  // worked out.
  async function visible(who: EnvScopeIdentity, envId: string) {
    const vm = (await allEnvironments(environments, '环境服务不可达')).find(({ id }) => id === envId);
    const row = vm && viewOf(vm, (await keeperIndex(dataRoot)).get(vm.appId ?? ''));
    // For a developer `dev_a`, an unknown id, an environment of `dev_b` and one without an owner
    // all end in this same refusal.
    if (!row || !isVisible(row, who)) throw new Refusal('env_not_found', '环境不存在');
    return { vm, row };
  }

  return {
    identity: envScopeIdentities(dataRoot, identities, backOffice),
    backfillOwners: backfill.run,
    create: (who, body) => createEnvironment(dataRoot, environments, who, body),
    // The lookup comes first, so its refusal stops the action before it starts.
    act: async (who, envId, action, body) => act(who, (await visible(who, envId)).vm, action, body),
    async list(who) {
      // Awaited before the environments are fetched. Whatever it reports as missed ends the
      // listing here, instead of showing rows with doubtful owners.
      const missed = await backfill.runByTheWay();
      if (missed) throw environmentsAway(missed, AWAY);
      const vms = await allEnvironments(environments, AWAY);
      const apps = await keeperIndex(dataRoot);
      // Filtering has to follow viewOf, since the owner may come from the app: an environment
      // without an `ownerId` whose app belongs to `dev_a` is visible to `dev_a`. The summary and
      // groups below count these rows alone, so a developer who sees 2 of 10 gets a total of 2.
      const rows = vms.map((vm) => viewOf(vm, apps.get(vm.appId ?? ''))).filter((row) => isVisible(row, who));
      const { role, scope, canWrite, prodAllowed, actor } = who;
      return {
        asOf: new Date().toISOString(),
        role,
        scope,
        canWrite,
        prodAllowed,
        actor,
        envTypeSpec: ENV_TYPE_SPEC,
        summary: summaryOf(rows),
        apps: groupsOf(rows),
        rows,
      };
    },
    async one(who, envId) {
      const { row } = await visible(who, envId);
      // Both reads start only once the lookup has let the person through, and run side by side.
      const [record, kept] = await Promise.all([
        environments.read(showVm, { id: envId }, null, ENV_TIMEOUT_MS),
        environments.read(listSnapshots, { id: envId }, null, ENV_TIMEOUT_MS),
      ]);
      // A read that isn't ok doesn't fail the whole answer. If only the snapshots are missing,
      // `raw` is still filled, `snapshots` is empty and `stale` is true; `env` comes from the
      // lookup either way.
      return {
        asOf: new Date().toISOString(),
        role: who.role,
        canWrite: who.canWrite,
        env: row,
        raw: record.ok ? record.data : null,
        snapshots: (kept.ok && kept.data?.snapshots) || [],
        stale: !record.ok || !kept.ok,
      };
    },
  };
}
