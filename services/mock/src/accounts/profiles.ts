import { asRecord, Refusal, serial, textOf, withoutSlash } from '#common';
import type { DataKeyCheck } from '#contracts/accounts';
import type { Unchecked } from '#contracts/call';
import type { ProfilesChange, ServiceProfile, ServicesPublicView } from '#contracts/services';
import {
  activeServiceProfile,
  deleteServiceProfile,
  normalizeServicesDoc,
  type ProfileChange,
  saveServiceProfile,
  servicesPublicView,
  switchServiceProfile,
} from '#profile';
import { changeProfiles } from './data-key.ts';
import { checkDataKey } from './key-check.ts';
import { releaseProfile } from './process-values.ts';

/** The rules that a profile may break, in the words that the settings show. */
const FAULTS = {
  bad_name: '档案名/工程标识只能是字母/数字/短横线（2-31 位）',
  bad_environment: 'environmentId 只能包含字母/数字/短横线（2-31 位）',
  bad_data_base: 'data.base 必须是 http(s) 地址',
  bad_api_key: 'DataAPIKEY 形如 qzkey_<env>_<app>_<hex>',
  bad_center_base: 'center.base 必须是 http(s) 地址',
  bad_system_key: '系统 KEY 要填 keyId（形如 k_1a2b3c4d5e6f7890），不是明文 KEY',
  bad_env_base: 'env.base 必须是 http(s) 地址',
  key_required: '还没填 DataAPIKEY',
};
type Fault = keyof typeof FAULTS;

/** A request as it came. A field that is absent keeps what is stored. */
type Given = Unchecked<ProfilesChange> & { requireKey?: unknown };

const NAME = /^[a-z0-9][a-z0-9-]{1,30}$/i;
const BASE = /^https?:\/\/[^/\s]/i;
const API_KEY = /^qzkey_[\w-]+$/;
const SYSTEM_KEY_ID = /^k_[a-zA-Z0-9]{6,40}$/;

export async function switchProfile(name: string): Promise<ServicesPublicView> {
  if (!NAME.test(name)) throw new Refusal('bad_name', '档案名只能是字母/数字/短横线（2-31 位）');
  return changeProfiles(() => leaveActive(() => known(name, switchServiceProfile(name))));
}

export function deleteProfile(name: string): Promise<ServicesPublicView> {
  return changeProfiles(() => {
    const change = () => known(name, deleteServiceProfile(name));
    return name === activeServiceProfile().name ? leaveActive(change) : change();
  });
}

function known(name: string, changed: ProfileChange): ServicesPublicView {
  if (changed.ok) return changed.view;
  throw new Refusal(changed.reason, `档案不存在：${name}`);
}

function leaveActive(change: () => unknown): ServicesPublicView {
  const { profile } = activeServiceProfile();
  change();
  releaseProfile(profile);
  return servicesPublicView();
}

/**
 * Saves a profile over what is stored under its name. One whose key the data service refuses is not saved. Its answer
 * may take seconds: other saves wait for it, a switch to another project doesn't.
 */
export function saveProfile(
  given: Given,
  create: boolean,
): Promise<{ view: ServicesPublicView; keyCheck: DataKeyCheck }> {
  return serial('saved-profiles', async () => {
    const active = activeServiceProfile().name;
    const names = [given.profile, given.name, given.environmentId, create ? '' : active];
    const name = names.map(textOf).find(Boolean) ?? '';
    const draft = () => merge(given, name, create ? undefined : foundationOf(name));
    const fault = firstFault(given, name, draft());
    if (fault) throw new Refusal(fault, FAULTS[fault]);
    const keyCheck = await checkDataKey(draft().data.base, draft().data.apiKey);
    if (keyCheck.ok === false && [400, 401, 403].includes(keyCheck.status)) {
      const message = `DataAPIKEY 校验失败（HTTP ${keyCheck.status} · ${keyCheck.reason}）`;
      throw new Refusal('key_refused', message, { keyCheck });
    }
    return changeProfiles(() => {
      const before = activeServiceProfile();
      const isWanted = create || given.activate === true || !textOf(given.profile);
      // whoever has switched meanwhile wants to stay there
      saveServiceProfile({ name, profile: draft(), activate: isWanted && before.name === active });
      if (activeServiceProfile().name === name) releaseProfile(before.profile);
      return { view: servicesPublicView(), keyCheck };
    });
  });
}

/**
 * What a profile keeps where the request says nothing. A new name begins at the servers in use, but a key never travels
 * from one project's profile to another's.
 */
function foundationOf(name: string): ServiceProfile {
  const { profiles } = normalizeServicesDoc();
  if (Object.hasOwn(profiles, name)) return profiles[name]!;
  const { data, center, env } = activeServiceProfile().profile;
  return {
    environmentId: name,
    systemKeyId: '',
    data: { base: data.base, apiKey: '', adminToken: '' },
    center: { base: center.base },
    env: { base: env.base, token: '' },
  };
}

/** Keys and the environment token change only when one is sent: the page never sees them, so it sends them empty. */
function merge(given: Given, name: string, stored?: ServiceProfile): ServiceProfile {
  const data: Unchecked<ServiceProfile['data']> = asRecord(given.data);
  const center: Unchecked<ServiceProfile['center']> = asRecord(given.center);
  const env: Unchecked<ServiceProfile['env']> = asRecord(given.env);
  return {
    environmentId: sentOr(given.environmentId, name),
    systemKeyId: sentOr(given.systemKeyId, stored?.systemKeyId),
    data: {
      base: baseOf(data.base, stored?.data.base),
      apiKey: textOf(data.apiKey) || (stored?.data.apiKey ?? ''),
      keyFromMarket: textOf(data.apiKey) ? false : stored?.data.keyFromMarket,
      adminToken: sentOr(data.adminToken, stored?.data.adminToken),
    },
    center: { base: baseOf(center.base, stored?.center.base) },
    env: { base: baseOf(env.base, stored?.env.base), token: textOf(env.token) || (stored?.env.token ?? '') },
  };
}

/** The first rule that the request breaks. */
function firstFault(given: Given, name: string, profile: ServiceProfile): Fault | undefined {
  const apiKey = textOf(asRecord(given.data).apiKey);
  const systemKeyId = textOf(given.systemKeyId);
  const rules: [Fault, boolean][] = [
    ['bad_name', NAME.test(name)],
    ['bad_environment', NAME.test(profile.environmentId)],
    ['bad_data_base', isBase(profile.data.base)],
    ['bad_api_key', !apiKey || API_KEY.test(apiKey)],
    ['bad_center_base', isBase(profile.center.base)],
    ['bad_system_key', !systemKeyId || SYSTEM_KEY_ID.test(systemKeyId)],
    ['bad_env_base', isBase(profile.env.base)],
    ['key_required', given.requireKey !== true || profile.data.apiKey !== ''],
  ];
  return rules.find(([, holds]) => !holds)?.[0];
}

/** A field that was sent replaces the stored one, also when it is empty. */
function sentOr(sent: unknown, stored = ''): string {
  return sent === undefined ? stored : textOf(sent);
}

function baseOf(sent: unknown, stored?: string): string {
  return withoutSlash(sentOr(sent, stored));
}

function isBase(base: string): boolean {
  return base === '' || BASE.test(base);
}
