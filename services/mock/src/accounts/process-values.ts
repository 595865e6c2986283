import { withoutSlash } from '#common';
import type { ServiceProfile } from '#contracts/services';
import { resetServicesConfig } from '#profile';

/**
 * Environment variables come before the active service profile, and every child process inherits them. Those that only
 * repeat the profile must go when it changes, or the old project's server and key would stay in use.
 */
const REPEATED: Record<string, (profile: ServiceProfile) => string> = {
  DATA_BASE: ({ data }) => data.base,
  DAVUDOV_DATA_BASE: ({ data }) => data.base,
  DATA_APIKEY: ({ data }) => data.apiKey,
  DATA_API_KEY: ({ data }) => data.apiKey,
  DATA_ADMIN_TOKEN: ({ data }) => data.adminToken,
  CENTER_BASE: ({ center }) => center.base,
  ENV_BASE: ({ env }) => env.base,
  ENV_TOKEN: ({ env }) => env.token,
  DAVUDOV_ENV_ID: ({ environmentId }) => environmentId,
  DAVUDOV_SYSTEM_KEY_ID: ({ systemKeyId }) => systemKeyId,
};

/** What this process set itself, by name. */
const published = new Map<string, string>();

/** Makes a fetched key serve at once: here and in every process that is started from now on. */
export function publishDataKey(key: string, dataBase: string): void {
  const values = { DATA_APIKEY: key, DATA_API_KEY: key, DATA_BASE: dataBase, DAVUDOV_DATA_BASE: dataBase };
  for (const [name, value] of Object.entries(values)) {
    if (!value) continue; // an empty variable would say that there is no data service, whatever the profile says
    process.env[name] = value;
    published.set(name, value);
  }
  resetServicesConfig();
}

/** Forgets the key of the account that signs out. The profile keeps it, so the project's data stays in reach. */
export function withdrawDataKey(): void {
  delete process.env.DATA_APIKEY;
  delete process.env.DATA_API_KEY;
  resetServicesConfig();
}

/** Lets the stored profile hold again after `outgoing` was left or changed. What an operator set otherwise stays. */
export function releaseProfile(outgoing: ServiceProfile): void {
  for (const [name, inProfile] of Object.entries(REPEATED)) {
    const value = process.env[name];
    if (value === undefined) continue;
    if (value === published.get(name) || sameValue(value, inProfile(outgoing))) delete process.env[name];
  }
  published.clear();
  resetServicesConfig();
}

function sameValue(a: string, b: string): boolean {
  const plain = (value: string) => withoutSlash(value.trim());
  return plain(a) === plain(b);
}
