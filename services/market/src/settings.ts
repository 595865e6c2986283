import path from 'node:path';
import { codeRoot, headerText, installPath, numberOf, withoutSlash } from '#common';

export const SERVICE = 'davudov-market';
export const VERSION = '0.4.0';

/** A service behind the market. Empty: not set up. */
export interface Upstream {
  base: string;
  /** Its administrator's token, which never leaves this process but for that service. */
  token: string;
}

/** In which header each of them expects that token. */
const TOKEN_HEADERS = { data: 'x-data-admin', env: 'x-env-token', release: 'x-release-token' };

/** What a service is called, and so is the right to work there. */
export type UpstreamName = keyof typeof TOKEN_HEADERS;

/** What a request to a service needs so that it is taken for its administrator's. */
export function serviceTokenHeaders({ name, token }: { name: UpstreamName; token: string }): Record<string, string> {
  return token ? { [TOKEN_HEADERS[name]]: headerText(token) } : {};
}

/** An account that is there from the beginning. */
export interface Seed {
  user: string;
  /** Only the first one; empty: no such account is made. */
  pass: string;
}

/**
 * What is read once, at the start. What an operator may change while the market runs is read where it is used:
 * `MARKET_ACCOUNT_CONTACT`, `MARKET_KEY_SECRET`, `MARKET_REQUIRE_DATA_KEY`, `MARKET_REVIEW_ENV_KEEP` and
 * `MARKET_ENV_PASS_SECRET`.
 */
export interface Settings {
  host: string;
  port: number;
  /** Everything that the market keeps lies in this folder. */
  dataRoot: string;
  environmentId: string;
  /** Pages from there may call, beside the market's own. */
  corsOrigin: string;
  /** The administrator's token for programs. */
  token: string;
  sessionSecret: string;
  /** `user:pass` that a proxy-like gate asks for before the console's pages. */
  consoleBasic: string;
  ops: Seed;
  admin: Seed;
  devUpload: boolean;
  devSsoAutoApprove: boolean;
  downloadPolicy: 'open' | 'users';
  /** Bytes of one package. */
  maxUpload: number;
  /** Files with keys in PEM. */
  trustPub: string;
  signKey: string;
  allowUnsigned: boolean;
  data: Upstream;
  env: Upstream & { vm: string; autoRelease: boolean };
  release: Upstream & { maxUpload: number };
  pipeline: {
    base: string;
    repo: string;
    workflow: string;
    /** For calls to the CI server. */
    giteaToken: string;
    /** What its runner shows here. */
    token: string;
  };
  /** Where the review looks up what apps may do. */
  review: {
    /** The first that can be read is the catalogue of capabilities. */
    capabilityFiles: string[];
    /** The data service, as far as it tells which data an app may read; empty: the ledger in `grantsFolder` does. */
    grantsBase: string;
    internalToken: string;
    grantsFolder: string;
    /** Who knows the owner's systems. */
    catalogBase: string;
  };
  /** Where browsers open published apps; empty: here. */
  deliveryBase: string;
  /** Where environments fetch packages, and reviewers find the console. */
  publicBase: string;
}

const MIB = 1 << 20;

export function readSettings(env: NodeJS.ProcessEnv): Settings {
  const text = (name: string, usual = '') => env[name] || usual;
  const base = (...names: string[]) => withoutSlash(names.map((name) => env[name]).find(Boolean) ?? '');
  const bytes = (name: string, usual: number) => (numberOf(env[name]) > 0 ? numberOf(env[name]) : usual);
  const dataBase = base('MARKET_DATA_BASE', 'DATA_BASE');
  const [, basicUser = '', basicPass = ''] = /^([^:]*):(.*)$/s.exec(text('MARKET_CONSOLE_BASIC')) ?? [];
  return {
    host: text('MARKET_HOST', '127.0.0.1'),
    port: Number(text('MARKET_PORT', '8091')),
    dataRoot: path.resolve(text('MARKET_DATA', installPath('var', 'market'))),
    environmentId: text('MARKET_ENVIRONMENT_ID', 'dev'),
    corsOrigin: text('MARKET_CORS_ORIGIN'),
    token: text('MARKET_TOKEN'),
    sessionSecret: text('MARKET_SESSION_SECRET'),
    consoleBasic: text('MARKET_CONSOLE_BASIC'),
    ops: { user: text('MARKET_OPS_USER', 'ops'), pass: text('MARKET_OPS_PASS') },
    admin: { user: text('MARKET_ADMIN_USER', basicUser || 'admin'), pass: text('MARKET_ADMIN_PASS', basicPass) },
    devUpload: env.MARKET_DEV_UPLOAD !== '0',
    devSsoAutoApprove: env.MARKET_DEV_SSO_AUTO_APPROVE !== '0',
    downloadPolicy: text('MARKET_DOWNLOAD_POLICY').toLowerCase() === 'users' ? 'users' : 'open',
    maxUpload: bytes('MARKET_MAX_UPLOAD', 64 * MIB),
    trustPub: text('MARKET_TRUST_PUB'),
    signKey: text('MARKET_SIGN_KEY'),
    allowUnsigned: env.MARKET_ALLOW_UNSIGNED === '1',
    data: {
      base: dataBase,
      token: text('MARKET_DATA_ADMIN_TOKEN', text('DATA_ADMIN_TOKEN')),
    },
    env: {
      base: base('MARKET_ENV_BASE'),
      token: text('MARKET_ENV_TOKEN'),
      vm: text('MARKET_ENV_VM'),
      autoRelease: env.MARKET_ENV_AUTO_RELEASE === '1',
    },
    release: {
      base: base('MARKET_RELEASE_BASE'),
      token: text('MARKET_RELEASE_TOKEN'),
      maxUpload: bytes('MARKET_RELEASE_MAX_UPLOAD', 512 * MIB),
    },
    pipeline: {
      base: base('MARKET_PIPELINE_BASE'),
      repo: text('MARKET_PIPELINE_REPO', 'root/pipeline'),
      workflow: text('MARKET_PIPELINE_WORKFLOW', 'davudov-pipeline.yml'),
      giteaToken: text('MARKET_GITEA_TOKEN'),
      token: text('MARKET_PIPELINE_TOKEN'),
    },
    review: {
      capabilityFiles: [
        ...(env.CAPABILITY_FILE ? [path.resolve(env.CAPABILITY_FILE)] : []),
        path.join(codeRoot, 'services/data/capabilities/capabilities.json'),
        path.join(codeRoot, 'services/mock/src/real/capabilities-06-07.json'),
        installPath('config', 'capabilities.json'),
      ],
      grantsBase:
        base('DATA_GRANTS_URL') || (env.DATA_INTERNAL_TOKEN && !env.DATA_AUTH_DIR && !env.DATA_DIR ? dataBase : ''),
      internalToken: text('DATA_INTERNAL_TOKEN'),
      grantsFolder: path.resolve(env.DATA_AUTH_DIR || env.DATA_DIR || installPath('var', 'dataauth')),
      catalogBase: base('CATALOG_BASE') || 'http://127.0.0.1:18080',
    },
    deliveryBase: base('MARKET_DELIVERY_BASE'),
    publicBase: base('MARKET_PUBLIC_BASE'),
  };
}
