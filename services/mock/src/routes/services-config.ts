import { asRecord, textOf } from '#common';
import { servicesPublicView } from '#profile';
import type { RouteContext } from '#server';
import { deleteProfile, isProfileName, type ProfileSaved, saveProfile, switchProfile } from '../accounts/profiles.ts';
import { type Answer, answerRoute, refuse, success } from '../plane/answer.ts';

export const routes = [
  answerRoute('GET', '/config/services', () => success(servicesPublicView()), { public: true }),
  answerRoute('POST', '/config/services', changeServices),
];

type SaveFault = Extract<ProfileSaved, { ok: false }>['error'];

const MESSAGES: Record<Exclude<SaveFault, 'key_refused'>, string> = {
  bad_name: '档案名/工程标识只能是字母/数字/短横线（2-31 位）',
  bad_environment: 'environmentId 只能包含字母/数字/短横线（2-31 位）',
  bad_data_base: 'data.base 必须是 http(s) 地址',
  bad_api_key: 'DataAPIKEY 形如 qzkey_<env>_<app>_<hex>',
  bad_center_base: 'center.base 必须是 http(s) 地址',
  bad_system_key: '系统 KEY 要填 keyId（形如 k_1a2b3c4d5e6f7890），不是明文 KEY',
  bad_env_base: 'env.base 必须是 http(s) 地址',
  key_required: '还没填 DataAPIKEY',
};

function changeServices({ body }: RouteContext): Promise<Answer> {
  const given = asRecord(body);
  const action = textOf(given.action).toLowerCase();
  if (action === 'switch' || action === 'delete') return chooseProfile(action, textOf(given.name));
  return storeProfile(given, action === 'create');
}

async function chooseProfile(action: 'switch' | 'delete', name: string): Promise<Answer> {
  if (action === 'switch' && !isProfileName(name)) return refuse(400, '档案名只能是字母/数字/短横线（2-31 位）');
  const changed = await (action === 'switch' ? switchProfile(name) : deleteProfile(name));
  return changed.ok ? applied(changed.view, { action }) : refuse(404, `档案不存在：${name}`);
}

async function storeProfile(given: Record<string, unknown>, create: boolean): Promise<Answer> {
  const saved = await saveProfile(given, create);
  if (saved.ok) return applied(saved.view, { keyCheck: saved.keyCheck });
  if (saved.error !== 'key_refused') return refuse(400, MESSAGES[saved.error]);
  const { keyCheck } = saved;
  return refuse(400, `DataAPIKEY 校验失败（HTTP ${keyCheck.status} · ${keyCheck.reason}）`, { keyCheck });
}

function applied(data: unknown, more: object): Answer {
  return { status: 200, body: { code: 0, message: 'success', data, applied: true, ...more } };
}
