/*
 * Finds, reads and writes the settings for the services, which are kept as named profiles in a
 * JSON document. A read goes from the chosen file through `normalizeServicesDoc` to the active
 * profile; `servicesConfig` then lays environment variables over it and keeps the result in
 * `effective`. Changes work on the stored document instead, and `writeDoc` drops the kept result,
 * so the view they return is fresh. The market session is a separate file, found by the same rule:
 * a path from the environment, else the user's own file, else the one in the install folder.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { asRecord, installRoot, isRecord, readJson, replaceJson, textOf, withoutSlash } from '#common';
import type {
  MarketSessionDoc,
  ServiceProfile,
  ServiceProfileView,
  ServicesConfig,
  ServicesDoc,
  ServicesPublicView,
} from '#contracts/services';

export const USER_DATA_APP_DIR = 'Tarnello';
/**
 * Also becomes the name of the profile made from an older document that states no environment.
 */
const DEFAULT_ENVIRONMENT = 'dev-cloud-gz';

/** The folder of this user's own settings; an upgrade of the client leaves it alone. */
export function userDataRoot(): string {
  const named = env('DAVUDOV_USERDATA');
  if (named) return path.resolve(named);
  // The operators are `||`, so a variable that is set but empty is passed over too.
  const above = env('APPDATA') || env('XDG_CONFIG_HOME') || path.join(os.homedir(), '.config');
  return path.join(above, USER_DATA_APP_DIR);
}

export const installDir = installRoot;
/**
 * The paths are functions, so a variable changed while the process runs counts at the next call.
 */
export const userServicesFile = () => path.join(userDataRoot(), 'config', 'services.json');
export const installServicesFile = () => path.join(installDir(), 'config', 'services.json');
export const userMarketSessionFile = () => path.join(userDataRoot(), 'state', 'market-session.json');
export const installMarketSessionFile = () => path.join(installDir(), 'var', 'market-session.json');

/** The services file to read. A copy in the install folder, left by an older client, is never written. */
export function servicesFile(): string {
  const own = servicesTarget();
  // A file named by the variable is returned even when it doesn't exist yet; the install copy then
  // isn't considered.
  if (env('DAVUDOV_SERVICES_FILE') || fs.existsSync(own)) return own;
  return fs.existsSync(installServicesFile()) ? installServicesFile() : own;
}

/**
 * Where writes go. Once the user's own file exists, `servicesFile` prefers it and the install copy
 * is no longer read.
 */
function servicesTarget(): string {
  return env('DAVUDOV_SERVICES_FILE') || userServicesFile();
}

export function readServicesDoc(): Record<string, unknown> {
  return readJson(servicesFile(), {}, isRecord);
}

/** The current form of a services document. An older one holds a single profile at its top level. */
export function normalizeServicesDoc(raw: unknown = readServicesDoc()): ServicesDoc {
  const doc = asRecord(raw);
  // An empty `profiles` falls through to the older form below, which then finds nothing in use and
  // yields no profile.
  if (isRecord(doc.profiles) && Object.keys(doc.profiles).length > 0) {
    const profiles = Object.fromEntries(
      Object.entries(doc.profiles).map(([name, entry]) => [name, profileOf(entry, name)]),
    );
    const active = textOf(doc.active);
    // An `active` that names no stored profile gives way to the first one: with profiles a and b,
    // `active: 'x'` becomes a.
    return { version: 2, active: Object.hasOwn(profiles, active) ? active : Object.keys(profiles)[0]!, profiles };
  }
  const profile = profileOf(doc, DEFAULT_ENVIRONMENT);
  // An address or the data API key makes an older document count as a profile. A system key id or
  // a token alone doesn't.
  const used = profile.data.base || profile.center.base || profile.env.base || profile.data.apiKey;
  const active = profile.environmentId;
  return { version: 2, active, profiles: used ? { [active]: profile } : {} };
}

/**
 * Builds the complete shape from whatever is there, so callers can read nested fields without
 * checking for absent parts.
 */
function profileOf(value: unknown, defaultEnvironment: string): ServiceProfile {
  const raw = asRecord(value);
  const part = (name: string) => asRecord(raw[name]);
  return {
    environmentId: textOf(raw.environmentId) || defaultEnvironment,
    systemKeyId: textOf(raw.systemKeyId),
    data: {
      base: textOf(part('data').base),
      apiKey: textOf(part('data').apiKey),
      adminToken: textOf(part('data').adminToken),
    },
    center: { base: textOf(part('center').base) },
    env: { base: textOf(part('env').base), token: textOf(part('env').token) },
  };
}

/** The active profile as it is stored, without what environment variables put over it. */
export function activeServiceProfile(): { name: string; profile: ServiceProfile } {
  const { active, profiles } = normalizeServicesDoc();
  // With no profile stored, `active` is still a name, and an empty profile stands behind it.
  return { name: active, profile: profiles[active] ?? profileOf({}, active) };
}

/**
 * Null until the first read. Later changes to the file by others, or to the environment, go unseen
 * until it is null again.
 */
let effective: ServicesConfig | null = null;

/** The configuration in force, read once until a profile is written here or `resetServicesConfig` is called. */
export function servicesConfig(): ServicesConfig {
  if (effective) return effective;
  const { name, profile } = activeServiceProfile();
  // A variable set to empty text wins over the profile: the id becomes empty and its source null.
  // The environment id below uses `||` instead, so it can't be blanked that way.
  const systemKeyId = env('DAVUDOV_SYSTEM_KEY_ID', profile.systemKeyId);
  const dataBase = withoutSlash(env('DATA_BASE', profile.data.base));
  effective = {
    profile: name,
    environmentId: env('DAVUDOV_ENV_ID') || profile.environmentId || DEFAULT_ENVIRONMENT,
    systemKeyId,
    systemKeySource: systemKeyId ? (env('DAVUDOV_SYSTEM_KEY_ID') ? 'env' : 'profile') : null,
    data: {
      base: dataBase,
      apiKey: env('DATA_APIKEY', profile.data.apiKey),
      adminToken: env('DATA_ADMIN_TOKEN', profile.data.adminToken),
    },
    center: { base: withoutSlash(env('CENTER_BASE', profile.center.base)) },
    env: { base: withoutSlash(env('ENV_BASE', profile.env.base)), token: env('ENV_TOKEN', profile.env.token) },
    configured: dataBase !== '',
  };
  return effective;
}

export function resetServicesConfig(): void {
  effective = null;
}

/** An environment variable, trimmed. One set to empty text counts as set, so only an absent one gives the fallback. */
function env(name: string, fallback = ''): string {
  // `??` and not `||`: trimming blanks gives an empty string, which must not bring the fallback
  // back.
  return process.env[name]?.trim() ?? fallback;
}

/**
 * Combines two states: the top-level values are those in force, while the profiles and the active
 * name come from the stored document. Keys and tokens appear as booleans, never as text.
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
 * Partial one level further down as well, so `data` may be given without its `adminToken`.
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
  // An own-property check, since a name such as `constructor` would otherwise find something
  // inherited.
  const before = Object.hasOwn(doc.profiles, name) ? doc.profiles[name] : undefined;
  // Of the old profile, just the system key id carries over, and that when the field is absent
  // from the change. Any other field left out is stored empty; a change without `data.apiKey`
  // clears the stored key.
  doc.profiles = {
    ...doc.profiles,
    [name]: {
      environmentId: (profile.environmentId as string | undefined) || name,
      systemKeyId: 'systemKeyId' in profile ? textOf(profile.systemKeyId) : (before?.systemKeyId ?? ''),
      data: {
        base: profile.data?.base ?? '',
        apiKey: profile.data?.apiKey ?? '',
        adminToken: profile.data?.adminToken ?? '',
      },
      center: { base: profile.center?.base ?? '' },
      env: { base: profile.env?.base ?? '', token: profile.env?.token ?? '' },
    },
  };
  // A first profile becomes active even with `activate: false`, because the document's active name
  // has no profile behind it.
  if (activate || !Object.hasOwn(doc.profiles, doc.active)) doc.active = name;
  writeDoc(doc);
  return servicesPublicView();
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
    // Deleting the active profile moves on to the first that is left, or to an empty name after
    // the last.
    if (doc.active === known) doc.active = Object.keys(doc.profiles)[0] ?? '';
  });
}

/**
 * Shared course of switching and deleting: `change` alters the document in place, and an unknown
 * name returns before anything is written.
 */
function changeProfiles(name: string, change: (doc: ServicesDoc, known: string) => void): ProfileChange {
  const doc = normalizeServicesDoc();
  const known = textOf(name);
  if (!Object.hasOwn(doc.profiles, known)) return { ok: false, reason: 'profile_not_found' };
  change(doc, known);
  writeDoc(doc);
  return { ok: true, view: servicesPublicView() };
}

function writeDoc(doc: ServicesDoc): void {
  // What is written is the normalized document, so the first change turns an older form into
  // version 2.
  replaceJson(servicesTarget(), doc, { private: true, check: isRecord });
  // Comes after the write: if that throws, the kept configuration still matches the file.
  resetServicesConfig();
}

export function marketSessionFile(): string {
  const own = marketSessionTarget();
  if (env('DAVUDOV_MARKET_SESSION_FILE') || fs.existsSync(own)) return own;
  return fs.existsSync(installMarketSessionFile()) ? installMarketSessionFile() : own;
}

function marketSessionTarget(): string {
  return env('DAVUDOV_MARKET_SESSION_FILE') || userMarketSessionFile();
}

export function readMarketSessionDoc(): MarketSessionDoc | null {
  const file = marketSessionFile();
  const found = readJson<MarketSessionDoc | null>(file, null, isRecord);
  // What an older client left in the install folder moves to the user's own at its first read.
  if (found && !env('DAVUDOV_MARKET_SESSION_FILE') && file === installMarketSessionFile()) {
    // The install copy is chosen just when the user has no file, so this overwrites nothing. The
    // old file stays where it is, but the new one is preferred from then on.
    try {
      replaceJson(userMarketSessionFile(), found, { private: true });
    } catch {
      // The old copy stays in use.
    }
  }
  return found;
}

export function writeMarketSessionDoc(session?: MarketSessionDoc | null): void {
  // Without a session an empty record is written and the file is kept. If it were deleted, the
  // next read would pick up the install copy again.
  replaceJson(marketSessionTarget(), session ?? {}, { private: true, check: isRecord });
}
