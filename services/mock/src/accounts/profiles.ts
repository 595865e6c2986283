import { asRecord, textOf, withoutSlash } from '#common';
import type { DataKeyCheck } from '#contracts/accounts';
import type { ServiceProfile, ServicesPublicView } from '#contracts/services';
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

export type ProfileFault =
  | 'bad_name'
  | 'bad_environment'
  | 'bad_data_base'
  | 'bad_api_key'
  | 'bad_center_base'
  | 'bad_system_key'
  | 'bad_env_base'
  | 'key_required';

export type ProfileSaved =
  | { ok: true; view: ServicesPublicView; keyCheck: DataKeyCheck }
  | { ok: false; error: ProfileFault }
  /** The data service refused the key. */
  | { ok: false; error: 'key_refused'; keyCheck: Exclude<DataKeyCheck, { ok: true }> };

/** A request as it came. A field that is absent keeps what is stored. */
type Given = Record<string, unknown>;

const NAME = /^[a-z0-9][a-z0-9-]{1,30}$/i;
const BASE = /^https?:\/\/[^/\s]/i;
const API_KEY = /^qzkey_[\w-]+$/;
const SYSTEM_KEY_ID = /^k_[a-zA-Z0-9]{6,40}$/;

export const isProfileName = (name: string) => NAME.test(name);

export function switchProfile(name: string): Promise<ProfileChange> {
  return changeProfiles(() => leaveActive(() => switchServiceProfile(name)));
}

export function deleteProfile(name: string): Promise<ProfileChange> {
  return changeProfiles(() => {
    const change = () => deleteServiceProfile(name);
    return name === activeServiceProfile().name ? leaveActive(change) : change();
  });
}

function leaveActive(change: () => ProfileChange): ProfileChange {
  const { profile } = activeServiceProfile();
  const changed = change();
  if (!changed.ok) return changed;
  releaseProfile(profile);
  return { ok: true, view: servicesPublicView() };
}

/**
 * Saves a profile over what is stored under its name. A new one, and one that is created again, begins empty: a key
 * never travels from one project's profile to another's server.
 */
export function saveProfile(given: Given, create: boolean): Promise<ProfileSaved> {
  return changeProfiles(async () => {
    const active = activeServiceProfile();
    const name = [given.profile, given.name, given.environmentId, active.name].map(textOf).find(Boolean) ?? '';
    const profile = merge(given, name, create ? undefined : storedProfile(name));
    const error = firstFault(given, name, profile);
    if (error) return { ok: false, error };
    const keyCheck = await checkDataKey(profile.data.base, profile.data.apiKey);
    if (keyCheck.ok === false && [400, 401, 403].includes(keyCheck.status)) {
      return { ok: false, error: 'key_refused', keyCheck };
    }
    saveServiceProfile({ name, profile, activate: create || given.activate === true || !textOf(given.profile) });
    if (activeServiceProfile().name === name) releaseProfile(active.profile);
    return { ok: true, view: servicesPublicView(), keyCheck };
  });
}

function storedProfile(name: string): ServiceProfile | undefined {
  const { profiles } = normalizeServicesDoc();
  return Object.hasOwn(profiles, name) ? profiles[name] : undefined;
}

/** Keys and the environment token change only when one is sent: the page never sees them, so it sends them empty. */
function merge(given: Given, name: string, stored?: ServiceProfile): ServiceProfile {
  const [data, center, env] = [asRecord(given.data), asRecord(given.center), asRecord(given.env)];
  return {
    environmentId: sentOr(given.environmentId, name),
    systemKeyId: sentOr(given.systemKeyId, stored?.systemKeyId),
    data: {
      base: baseOf(data.base, stored?.data.base),
      apiKey: textOf(data.apiKey) || (stored?.data.apiKey ?? ''),
      adminToken: sentOr(data.adminToken, stored?.data.adminToken),
    },
    center: { base: baseOf(center.base, stored?.center.base) },
    env: { base: baseOf(env.base, stored?.env.base), token: textOf(env.token) || (stored?.env.token ?? '') },
  };
}

/** The first rule that the request breaks. */
function firstFault(given: Given, name: string, profile: ServiceProfile): ProfileFault | undefined {
  const apiKey = textOf(asRecord(given.data).apiKey);
  const systemKeyId = textOf(given.systemKeyId);
  const rules: [ProfileFault, boolean][] = [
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
