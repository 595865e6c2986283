import path from 'node:path';
import { asRecord, codeRoot, installPath, numberOf, readJson, textOf } from '#common';
import type { LogRotation } from '#server';

export interface Settings {
  host: string;
  port: number;
  version: string;
  /** The project that this process serves. Keys of another one are refused. */
  environmentId: string;
  /** Each of these tokens closes what it opens while it is empty. */
  adminToken: string;
  marketToken: string;
  internalToken: string;
  /** The key that clients are given to begin with. */
  baseKey: string;
  accessLog: string;
  auditFile: string;
  rotation: LogRotation;
  capabilityFile: string;
  /** Pages from there may call across origins. */
  allowedOrigins: string[];
  /** Bytes. */
  maxBody: number;
  /** Only requests that failed are printed. */
  quiet: boolean;
}

const MIB = 1 << 20;

export function readSettings(env: NodeJS.ProcessEnv): Settings {
  const file = (named: string | undefined, usual: string) => (named ? path.resolve(named) : usual);
  return {
    host: env.DATA_HOST || '127.0.0.1',
    port: positive(env.DATA_PORT, 18_100),
    version: textOf(asRecord(readJson(path.join(codeRoot, 'package.json'), null)).version) || '0.0.0',
    environmentId: env.DATA_ENV_ID || 'dev-cloud-gz',
    adminToken: env.DATA_ADMIN_TOKEN || '',
    marketToken: env.DATA_MARKET_TOKEN || '',
    internalToken: env.DATA_INTERNAL_TOKEN || '',
    baseKey: env.DATA_BASE_KEY || '',
    accessLog: file(env.DATA_ACCESS_LOG, installPath('var', 'data', 'access.jsonl')),
    auditFile: file(env.DATA_AUDIT_FILE, installPath('var', 'data', 'audit.jsonl')),
    rotation: {
      maxBytes: limit(env.DATA_LOG_MAX_BYTES, 20 * MIB),
      keepFiles: limit(env.DATA_LOG_KEEP_FILES, 10),
      keepDays: limit(env.DATA_LOG_KEEP_DAYS, 30),
    },
    capabilityFile: file(env.DATA_CAPABILITY_FILE, path.join(codeRoot, 'services/data/capabilities/capabilities.json')),
    allowedOrigins: (env.DATA_ALLOWED_ORIGINS ?? '')
      .split(',')
      .map((origin) => origin.trim())
      .filter(Boolean),
    maxBody: positive(env.DATA_MAX_BODY, MIB),
    quiet: env.DATA_QUIET === '1',
  };
}

function positive(given: string | undefined, usual: number): number {
  const value = numberOf(given);
  return Number.isFinite(value) && value > 0 ? value : usual;
}

/** 0 turns a limit off. */
function limit(given: string | undefined, usual: number): number {
  const value = numberOf(given);
  return Number.isNaN(value) ? usual : Math.max(0, value);
}
