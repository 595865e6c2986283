/*
 * Finds, reads, normalizes and writes the stored services document. Reading may fall back to a
 * copy in the install folder, while writing goes to the named or the user's own file, so the first
 * write moves the document over. Whatever was read passes through one normalization that fills
 * missing fields with empty text, so callers can rely on a full profile.
 */
import fs from 'node:fs';
import path from 'node:path';
import { asRecord, installPath, isRecord, readJson, replaceJson, textOf } from '#common';
import type { ServiceProfile, ServicesDoc } from '#contracts/services';
import { userDataRoot } from './folders.ts';
import { variable } from './variables.ts';

/**
 * Names the environment, and with it the profile, when an older or empty document gives none.
 */
export const DEFAULT_ENVIRONMENT = 'dev-cloud-gz';

export const userServicesFile = () => path.join(userDataRoot(), 'config', 'services.json');
export const installServicesFile = () => installPath('config', 'services.json');

/** The services file to read. A copy in the install folder, left by an older client, is never written. */
export function servicesFile(): string {
  // A file named by the variable is taken even before it exists; falling back to the install copy
  // would show settings from elsewhere.
  const own = servicesTarget();
  if (variable('DAVUDOV_SERVICES_FILE') || fs.existsSync(own)) return own;
  return fs.existsSync(installServicesFile()) ? installServicesFile() : own;
}

function servicesTarget(): string {
  return variable('DAVUDOV_SERVICES_FILE') || userServicesFile();
}

export function readServicesDoc(): Record<string, unknown> {
  return readJson(servicesFile(), {}, isRecord);
}

/** The current form of a services document. An older one holds a single profile at its top level. */
export function normalizeServicesDoc(raw: unknown = readServicesDoc()): ServicesDoc {
  const doc = asRecord(raw);
  if (isRecord(doc.profiles) && Object.keys(doc.profiles).length > 0) {
    const profiles = Object.fromEntries(
      Object.entries(doc.profiles).map(([name, entry]) => [name, profileOf(entry, name)]),
    );
    // `Object.hasOwn` keeps a name such as `toString` from passing as a profile. An unknown active
    // name gives way to the first profile.
    const active = textOf(doc.active);
    return { version: 2, active: Object.hasOwn(profiles, active) ? active : Object.keys(profiles)[0]!, profiles };
  }
  const profile = profileOf(doc, DEFAULT_ENVIRONMENT);
  // Without an address or a data key the document counts as empty and yields no profile, though
  // `active` still gets a name. With `environmentId: 'line-2'` and a data address, it becomes the
  // single profile `line-2`.
  const used = profile.data.base || profile.center.base || profile.env.base || profile.data.apiKey;
  const active = profile.environmentId;
  return { version: 2, active, profiles: used ? { [active]: profile } : {} };
}

/**
 * Addresses stay as stored, trailing slashes included; `servicesConfig` strips them.
 * `keyFromMarket` appears only if a boolean was stored.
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
      ...(typeof part('data').keyFromMarket === 'boolean' && { keyFromMarket: part('data').keyFromMarket === true }),
      adminToken: textOf(part('data').adminToken),
    },
    center: { base: textOf(part('center').base) },
    env: { base: textOf(part('env').base), token: textOf(part('env').token) },
  };
}

/** The active profile as it is stored, without what environment variables put over it. */
export function activeServiceProfile(): { name: string; profile: ServiceProfile } {
  const { active, profiles } = normalizeServicesDoc();
  return { name: active, profile: profiles[active] ?? profileOf({}, active) };
}

export function writeServicesDoc(doc: ServicesDoc): void {
  replaceJson(servicesTarget(), doc, { private: true, check: isRecord });
}
