import path from 'node:path';
import { installPath, numberOf, withoutSlash } from '#common';
import { type Accounts, readAccounts } from './access/accounts.ts';

export const SERVICE = 'davudov-release';
export const VERSION = '0.1.0';

export interface Settings {
  host: string;
  port: number;
  /** The folder of the ledger. One service alone writes there. */
  data: string;
  /** For programs; empty: none may administrate. */
  adminToken: string;
  accounts: Accounts;
  /** Signs the log-ins of people. */
  sessionKey: string;
  trustedProxies: string[];
  /** Path of the public key by which installers are verified. */
  trustKey: string;
  /** Takes unsigned installers as long as there is no such key. */
  allowUnsigned: boolean;
  /** Bytes of an installer. */
  maxUpload: number;
  /** The object storage, as the public reaches it; without it the service sends installers itself. */
  publicBase: string;
  environmentId: string;
  site: { name: string; adminUrl: string; icp: string; tagline: string };
  /** Who is told that something was published or taken back. */
  hook: { address: string; marker: boolean };
}

const GIB = 1 << 30;

export function readSettings(env: NodeJS.ProcessEnv): Settings {
  const adminToken = env.RELEASE_ADMIN_TOKEN || '';
  return {
    host: env.RELEASE_HOST || '127.0.0.1',
    port: numberOf(env.RELEASE_PORT) || 8093,
    data: env.RELEASE_DATA ? path.resolve(env.RELEASE_DATA) : installPath('var', 'release'),
    adminToken,
    accounts: readAccounts(env),
    sessionKey: env.RELEASE_SESSION_SECRET || adminToken,
    trustedProxies: listOf(env.RELEASE_TRUSTED_PROXIES),
    trustKey: env.RELEASE_TRUST_PUB || '',
    allowUnsigned: env.RELEASE_ALLOW_UNSIGNED === '1',
    maxUpload: numberOf(env.RELEASE_MAX_UPLOAD) || GIB,
    publicBase: withoutSlash(env.RELEASE_PUBLIC_BASE || ''),
    environmentId: env.RELEASE_ENVIRONMENT_ID || 'dev',
    site: {
      name: env.RELEASE_SITE_NAME || 'Tarnello',
      adminUrl: env.RELEASE_ADMIN_URL || '/release/console/',
      icp: env.RELEASE_ICP || '',
      tagline: env.RELEASE_TAGLINE || '把城轨物联接入的数据做成可交付的应用',
    },
    hook: { address: env.RELEASE_SITE_HOOK || '', marker: env.RELEASE_SITE_AUTO === '1' },
  };
}

function listOf(text = ''): string[] {
  return text
    .split(',')
    .map((entry) => entry.trim())
    .filter(Boolean);
}
