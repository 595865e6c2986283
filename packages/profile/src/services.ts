/*
 * Combines the active stored profile with environment variables into the configuration in force,
 * and changes the stored profiles. The result is cached in one module variable; each change here
 * normalizes the document, alters it, and goes through `store`, which writes and then clears the
 * cache. What is shown to the outside comes from a view that replaces keys and tokens with flags.
 */
import { textOf, withoutSlash } from '#common';
import type {
  ServiceProfile,
  ServiceProfileView,
  ServicesConfig,
  ServicesDoc,
  ServicesPublicView,
} from '#contracts/services';
import {
  activeServiceProfile,
  DEFAULT_ENVIRONMENT,
  normalizeServicesDoc,
  writeServicesDoc,
} from './services-document.ts';
import { variable } from './variables.ts';

/**
 * Callers all get this same object, so altering it would change the configuration for everyone
 * until the next reset.
 */
let effective: ServicesConfig | null = null;

/** The configuration in force, read once until a profile is written here or `resetServicesConfig` is called. */
export function servicesConfig(): ServicesConfig {
  if (effective) return effective;
  const { name, profile } = activeServiceProfile();
  const systemKeyId = variable('DAVUDOV_SYSTEM_KEY_ID', profile.systemKeyId);
  const dataBase = withoutSlash(variable('DATA_BASE', profile.data.base));
  // A variable with a fallback argument wins even when empty: `DATA_BASE=''` gives no address and
  // `configured: false`. Where `||` follows instead, as for the environment, an empty variable
  // counts as unset.
  effective = {
    profile: name,
    environmentId: variable('DAVUDOV_ENV_ID') || profile.environmentId || DEFAULT_ENVIRONMENT,
    systemKeyId,
    systemKeySource: systemKeyId ? (variable('DAVUDOV_SYSTEM_KEY_ID') ? 'env' : 'profile') : null,
    data: {
      base: dataBase,
      apiKey: variable('DATA_APIKEY', variable('DATA_API_KEY') || profile.data.apiKey),
      adminToken: variable('DATA_ADMIN_TOKEN', profile.data.adminToken),
    },
    // Who named the market for signing in only means the same one for everything else.
    center: { base: withoutSlash(variable('CENTER_BASE', profile.center.base || variable('MARKET_BASE'))) },
    env: {
      base: withoutSlash(variable('ENV_BASE', profile.env.base)),
      token: variable('ENV_TOKEN', profile.env.token),
    },
    configured: dataBase !== '',
  };
  return effective;
}

/**
 * Also needed after a change of environment variables, which the cache doesn't notice.
 */
export function resetServicesConfig(): void {
  effective = null;
}

/** The local gateway, as programs on this machine reach it. */
export function gatewayBase(): string {
  return process.env.DAVUDOV_MOCK || 'http://127.0.0.1:18080';
}

/**
 * Mixes two sources: the top-level values are those in force, variables included, while the
 * profiles appear as stored. The two can therefore differ for the active profile.
 */
export function servicesPublicView(): ServicesPublicView {
  const config = servicesConfig();
  const doc = normalizeServicesDoc();
  const stored = Object.entries(doc.profiles).map(([name, profile]) => profileView(name, profile, name === doc.active));
  return {
    configured: config.configured,
    environmentId: config.environmentId,
    systemKeyId: config.systemKeyId,
    systemKeySource: config.systemKeySource,
    activeProfile: doc.active,
    // Without a stored profile, what is in force still shows as one.
    profiles: stored.length ? stored : [profileView(config.environmentId, config, true)],
    data: {
      base: config.data.base,
      hasApiKey: config.data.apiKey !== '',
      hasAdminToken: config.data.adminToken !== '',
    },
    center: { base: config.center.base },
    env: { base: config.env.base, hasToken: config.env.token !== '' },
  };
}

/**
 * Copies field by field, so that a key or token can't slip into the view. It also takes the whole
 * configuration in force, which has the same sections as a profile.
 */
function profileView(name: string, profile: ServiceProfile, active: boolean): ServiceProfileView {
  return {
    name,
    environmentId: profile.environmentId,
    active,
    systemKeyId: profile.systemKeyId,
    data: { base: profile.data.base, hasApiKey: profile.data.apiKey !== '' },
    center: { base: profile.center.base },
    env: { base: profile.env.base, hasToken: profile.env.token !== '' },
  };
}

/**
 * Sections may be missing, and so may fields within a section.
 */
type PartialProfile = { [K in keyof ServiceProfile]?: Partial<ServiceProfile[K]> };

/** Stores a profile as given; the caller has checked it and merged in what it wants to keep. */
export function saveServiceProfile(change: {
  name: string;
  profile: PartialProfile;
  activate?: boolean;
}): ServicesPublicView {
  const { name, profile, activate = true } = change;
  const doc = normalizeServicesDoc();
  const before = Object.hasOwn(doc.profiles, name) ? doc.profiles[name] : undefined;
  // Only `systemKeyId` is carried over from the earlier profile, and only when the input doesn't
  // mention it. With `k_1` stored, saving `{}` keeps `k_1` but empties the addresses, keys and
  // tokens; `systemKeyId: ' '` clears it as well.
  doc.profiles = {
    ...doc.profiles,
    [name]: {
      environmentId: (profile.environmentId as string | undefined) || name,
      systemKeyId: 'systemKeyId' in profile ? textOf(profile.systemKeyId) : (before?.systemKeyId ?? ''),
      data: {
        base: profile.data?.base ?? '',
        apiKey: profile.data?.apiKey ?? '',
        keyFromMarket: profile.data?.keyFromMarket,
        adminToken: profile.data?.adminToken ?? '',
      },
      center: { base: profile.center?.base ?? '' },
      env: { base: profile.env?.base ?? '', token: profile.env?.token ?? '' },
    },
  };
  // The active name must belong to a stored profile. In an empty document, the first one saved
  // becomes active even with `activate: false`.
  if (activate || !Object.hasOwn(doc.profiles, doc.active)) doc.active = name;
  store(doc);
  return servicesPublicView();
}

/** Keeps a data key that the market gave in the active profile, with the servers that are in force and the key's own environment. */
export function keepDataKey(key: string, environmentId: string): void {
  // Servers are taken as they are in force, because the key belongs to them. The other fields come
  // from the stored profile, so a token set by a variable doesn't end up in the file.
  const { center, data, environmentId: configured } = servicesConfig();
  const { name, profile } = activeServiceProfile();
  const named = profile.center.base || variable('CENTER_BASE'); // else it is only the market for signing in
  // All sections are passed along, since a save empties those left out. The name is the active
  // one, so the default activation switches nothing.
  saveServiceProfile({
    name,
    profile: {
      ...profile,
      environmentId: environmentId || configured,
      data: { ...profile.data, base: data.base, apiKey: key, keyFromMarket: true },
      center: { base: named ? center.base : '' },
    },
  });
}

export type ProfileChange = { ok: true; view: ServicesPublicView } | { ok: false; reason: 'profile_not_found' };

export function switchServiceProfile(name: string): ProfileChange {
  return changeProfiles(name, (doc, known) => {
    doc.active = known;
  });
}

export function deleteServiceProfile(name: string): ProfileChange {
  return changeProfiles(name, (doc, known) => {
    delete doc.profiles[known];
    // The first remaining profile takes over. With none left the name is empty, and the next
    // normalization puts the default environment in its place.
    if (doc.active === known) doc.active = Object.keys(doc.profiles)[0] ?? '';
  });
}

/**
 * Looks the trimmed name up among the document's own keys and returns before anything is written
 * if it is unknown. The callback may alter the document freely, as normalizing builds a new one
 * each time.
 */
function changeProfiles(name: string, change: (doc: ServicesDoc, known: string) => void): ProfileChange {
  const doc = normalizeServicesDoc();
  const known = textOf(name);
  if (!Object.hasOwn(doc.profiles, known)) return { ok: false, reason: 'profile_not_found' };
  change(doc, known);
  store(doc);
  return { ok: true, view: servicesPublicView() };
}

/**
 * The write comes first: if it throws, the cached configuration stays. Without the reset, the
 * views returned after a change would still show the old values.
 */
function store(doc: ServicesDoc): void {
  writeServicesDoc(doc);
  resetServicesConfig();
}
