/*
 * Turns an action on an environment into one call to the environment service. `act` first refuses
 * what the caller may not do, then settles the body: a deploy gets one from `deployBody`, a delete
 * gets none, the others pass on the caller's. A reply that isn't ok is turned into a refusal by
 * `failure` and thrown; after a good one the action is audited and the data returned.
 */
import { Refusal } from '#common';
import type { Call } from '#contracts/call';
import { deployToVm } from '#contracts/environment-releases';
import * as calls from '#contracts/environments';
import { MADE_FOR_REVIEW, type PublicVm } from '#contracts/environments';
import { ENV_ACTIONS, type EnvAction } from '#contracts/market-environments';
import { RelayedRefusal } from '#server';
import type { Deployment } from '../../apps/release/deployment.ts';
import { audit } from '../../audit.ts';
import { stateAfterTimeout } from '../../environment-service/after-timeout.ts';
import type { EnvironmentClient, EnvironmentReply } from '../../environment-service/client.ts';
import { admit } from './admission.ts';
import type { EnvScopeIdentity } from './identity.ts';

type Body = Record<string, unknown>;

interface EnvActions {
  /** Carries out one action in the name of somebody who may see the environment; gives what the service says to it. */
  act(who: EnvScopeIdentity, env: PublicVm, action: EnvAction, body: Body): Promise<unknown>;
}

export function isEnvAction(action: string): action is EnvAction {
  return ENV_ACTIONS.includes(action as EnvAction);
}

const CALLS: Record<EnvAction, Call> = {
  start: calls.startVm,
  stop: calls.stopVm,
  snapshot: calls.snapshotVm,
  rollback: calls.rollBackVm,
  deploy: deployToVm,
  delete: calls.deleteVm,
};

const LOST = '环境服务失去联系，操作可能已经完成：请稍后刷新列表确认';

export function createEnvActions(
  dataRoot: string,
  environments: EnvironmentClient,
  deployment: Pick<Deployment, 'deployPayload'>,
): EnvActions {
  /** The market says where the package lies: a caller could name any file of the host. */
  async function deployBody(who: EnvScopeIdentity, env: PublicVm, body: Body) {
    const { appId, version, meta } = await admit(dataRoot, who, env, body);
    // `payload` is spread after `rest`, so its keys win over the caller's. `buildId` and `sha256`
    // are dropped outright and reach the service just when the payload has them itself.
    const { buildId: _, sha256: _digest, ...rest } = body;
    const payload = deployment.deployPayload(appId, version, meta);
    return { ...rest, ...payload, deployedBy: who.actor, deploySource: 'market' };
  }

  async function failure(action: EnvAction, env: PublicVm, reply: EnvironmentReply<unknown>): Promise<Refusal> {
    const { status, reason, timedOut } = reply;
    // Status 0 means that no reply came, so the outcome is open. After a timeout the environment's
    // state is asked for and told instead of the general message.
    const lost = timedOut ? await stateAfterTimeout(environments, [env.id]) : LOST;
    const message = status === 0 ? lost : reply.message;
    // A 409 with a reason of its own is passed on as it is, while a start with status 0 becomes
    // 502 `env_start_failed`.
    const isNamed = status !== 0 && reason !== 'internal_error';
    const usual = action === 'delete' ? '删除失败' : `${action} 失败`;
    return new RelayedRefusal(status || 502, isNamed ? reason : `env_${action}_failed`, message || usual);
  }

  return {
    async act(who, env, action, body) {
      // it must go on running what the reviewer is told
      if (who.scope === 'own' && env.createdBy === MADE_FOR_REVIEW)
        throw new Refusal('forbidden', '当前账号没有这个环境的操作权限');
      // Starting, stopping and snapshots in production pass here, and a deploy is judged by
      // `admit`.
      if (env.envType === 'prod' && !who.prodAllowed && ['delete', 'rollback'].includes(action))
        throw new Refusal('prod_requires_admin', '生产环境的删除/回滚只能由管理员执行');
      if (action === 'delete' && who.scope === 'own' && body.confirm !== true)
        throw new Refusal('confirm_required', '删除环境需要二次确认（confirm: true）');
      const deploy = action === 'deploy' ? await deployBody(who, env, body) : null;
      const { deployedBy: _, ...asked } = body; // who did it is never the caller's to say
      // The `confirm` of a delete serves the check above and isn't sent on.
      const sent = action === 'delete' ? null : (deploy ?? asked);
      const reply = await environments.change(CALLS[action], { id: env.id }, sent);
      // An environment that is already gone counts as deleted, and is audited as such.
      const isGone = action === 'delete' && reply.status === 404;
      if (!reply.ok && !isGone) throw await failure(action, env, reply);
      const { appId, envType } = env;
      // Null for the other actions, and spreading null adds nothing to the detail.
      const deployed = deploy && { appId: deploy.appId, version: deploy.version, deployedBy: deploy.deployedBy };
      const detail = { appId, envType, ...deployed, result: 'ok' };
      audit(dataRoot, { actor: who.actor, action: `env.${action}`, target: `env:${env.id}`, detail });
      return reply.data;
    },
  };
}
