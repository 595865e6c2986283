import { isRecord, type RouteContext, type RouteSpec, textOf } from '#common';
import { servicesPublicView } from '#runtime';
import { deleteProfile, isProfileName, type ProfileSaved, saveProfile, switchProfile } from '../accounts/profiles.ts';
import { sendJson, sendOk } from '../http.ts';

export const routes: RouteSpec[] = [
  {
    method: 'GET',
    path: '/config/services',
    raw: true,
    public: true,
    handle: ({ res }) => sendOk(res, servicesPublicView()),
  },
  { method: 'POST', path: '/config/services', raw: true, handle: change },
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

async function change(ctx: RouteContext): Promise<void> {
  const given = isRecord(ctx.body) ? ctx.body : {};
  const action = textOf(given.action).toLowerCase();
  if (action === 'switch' || action === 'delete') await choose(ctx, action, textOf(given.name));
  else await save(ctx, given, action === 'create');
}

async function choose({ res }: RouteContext, action: 'switch' | 'delete', name: string): Promise<void> {
  if (action === 'switch' && !isProfileName(name)) {
    return sendJson(res, 400, { code: 4400, message: '档案名只能是字母/数字/短横线（2-31 位）' });
  }
  const changed = await (action === 'switch' ? switchProfile(name) : deleteProfile(name));
  if (!changed.ok) return sendJson(res, 404, { code: 4404, message: `档案不存在：${name}` });
  sendJson(res, 200, { code: 0, message: 'success', data: changed.view, applied: true, action });
}

async function save({ res }: RouteContext, given: Record<string, unknown>, create: boolean): Promise<void> {
  const saved = await saveProfile(given, create);
  if (saved.ok) {
    const { view, keyCheck } = saved;
    return sendJson(res, 200, { code: 0, message: 'success', data: view, applied: true, keyCheck });
  }
  if (saved.error !== 'key_refused') return sendJson(res, 400, { code: 4400, message: MESSAGES[saved.error] });
  const { keyCheck } = saved;
  const message = `DataAPIKEY 校验失败（HTTP ${keyCheck.status} · ${keyCheck.reason}）`;
  sendJson(res, 400, { code: 4400, message, keyCheck });
}
