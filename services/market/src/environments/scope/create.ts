/*
 * Checks a request for a new environment, fills in defaults, sends it to the environment service
 * and audits the result. The owner is taken from the app rather than the body, so the environment
 * belongs to whoever the app belongs to. Nothing is sent until the app is known and `typeFrom` has
 * settled the type.
 */
import { cutUnits, Refusal, textOf } from '#common';
import { createVm, ENV_TYPES, type EnvType, type NewVm, type PublicVm } from '#contracts/environments';
import { RelayedRefusal } from '#server';
import { keeperIndex } from '../../apps/owners.ts';
import { unknownApp } from '../../apps/store/known-app.ts';
import { audit } from '../../audit.ts';
import type { EnvironmentClient } from '../../environment-service/client.ts';
import type { EnvScopeIdentity } from './identity.ts';

/** Makes an environment for any app. Only those who look after all of them may; developers file a request. */
export async function createEnvironment(
  dataRoot: string,
  environments: EnvironmentClient,
  { actor }: EnvScopeIdentity,
  body: Record<string, unknown>,
): Promise<PublicVm | null> {
  const appId = textOf(body.appId);
  if (!appId) throw new Refusal('app_required', '必须选择所属应用：环境必须挂在应用上，才能按 owner 隔离');
  const app = (await keeperIndex(dataRoot)).get(appId);
  if (!app) throw unknownApp(appId);
  const envType = typeFrom(body);
  const { appName, ownerId, ownerName, ownerEmail } = app;
  const hostId = textOf(body.hostId);
  // Spreading false or an empty text adds no key, so `confirmProd` goes out just for production
  // and `hostId` just when one is named.
  const wanted: NewVm = {
    name: cutUnits(textOf(body.name) || `${appName}-${envType}`, 60),
    ...sizeIn(body),
    purpose: cutUnits(textOf(body.purpose), 200),
    appId,
    appName,
    envType,
    ownerId,
    ownerName,
    ownerEmail,
    ...(envType === 'prod' && { confirmProd: true }),
    createdBy: `admin:${actor}`,
    ...(hostId && { hostId }),
  };
  const reply = await environments.change(createVm, {}, wanted);
  if (!reply.ok) {
    // Without a reply, a service that isn't configured gives 503 and its own message. In other
    // cases of status 0 the environment may have been made all the same, so the answer is 502 and
    // a hint to look at the list.
    const isOff = reply.reason === 'env_not_configured';
    const message = reply.status || isOff ? reply.message : '环境服务没有答复，请刷新列表确认是否已创建';
    const status = reply.status || (isOff ? 503 : 502);
    throw new RelayedRefusal(status, reply.reason, message || '创建环境失败');
  }
  const id = reply.data?.id ?? '';
  const detail = { appId, envType, name: reply.data?.name, ownerId, result: 'ok' };
  audit(dataRoot, { actor, action: 'env.create', target: `env:${id}`, detail });
  return reply.data;
}

function typeFrom(body: Record<string, unknown>): EnvType {
  // `PROD` is read as `prod`, and a missing type as `test`.
  const envType = (textOf(body.envType).toLowerCase() || 'test') as EnvType;
  if (!ENV_TYPES.includes(envType)) throw new Refusal('bad_env_type', 'envType 只能是 dev/test/staging/prod');
  if (envType === 'prod' && body.confirmProd !== true)
    throw new Refusal('prod_confirm_required', '创建生产环境必须二次确认（confirmProd: true）');
  return envType;
}

/** What is named goes on as it is: the environment service checks it. */
function sizeIn({ cpu, memMB, diskGB }: Record<string, unknown>) {
  // `??` replaces null and undefined but keeps 0. The cast below checks nothing at run time, so a
  // text would go on as a text.
  const named = { cpu: cpu ?? 1, memMB: memMB ?? 512, diskGB: diskGB ?? 10 };
  return named as Record<keyof typeof named, number>;
}
