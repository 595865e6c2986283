import fs from 'node:fs';
import path from 'node:path';
import { installPath, isRecord, readJson, textOf } from '#common';
import { gatewayDefaults } from '../../lib/gateway-defaults.ts';
import { resolveDsh } from '../machine/runtimes.ts';
import { addressOf, type ServiceName } from './services.ts';
import { SLOTS, slotDir } from './slots.ts';

const FOLDERS = ['userdata', 'workspace', 'dsh-home', 'dataauth', 'data', 'market', 'envsvc'];

export function makeFolders(slot: number): void {
  for (const name of FOLDERS) fs.mkdirSync(path.join(slotDir(slot), name), { recursive: true });
}

/**
 * What every service of a run is told. Of the others it is told only those in `active`: one that doesn't run would be
 * asked in vain.
 */
export function makeEnv(slot: number, active: Set<ServiceName>): NodeJS.ProcessEnv {
  const gateway = addressOf(SLOTS[slot]!.mock);
  const env: NodeJS.ProcessEnv = {
    ...process.env,
    DAVUDOV_DEV_SLOT: String(slot),
    DAVUDOV_DEV: '1',
    // Else the agent's tools and the market's review ask the installed client's gateway.
    DAVUDOV_MOCK: gateway,
    CATALOG_BASE: gateway,
    ...ownPlaces(slot),
    ...gatewayDefaults(),
    ...agentRuntime(),
  };
  for (const [name, settings] of Object.entries(ofActive(slot))) {
    if (active.has(name as ServiceName)) Object.assign(env, settings);
  }
  return env;
}

/** Slots and the installed client must not write to the same files. */
function ownPlaces(slot: number): NodeJS.ProcessEnv {
  const at = placeIn(slot);
  return {
    DAVUDOV_USERDATA: at('userdata'),
    DAVUDOV_DSH_HOME: at('dsh-home'),
    DAVUDOV_WORKSPACE: at('workspace'),
    DAVUDOV_MARKET_SESSION: at('userdata', 'state', 'dev-session.json'),
    DAVUDOV_SESSION_INDEX: at('sessions.jsonl'),
    DAVUDOV_SCHEDULES_FILE: at('schedules.json'),
    APP_BACKUP_DIR: at('apps-backup'),
    APPROVAL_DIR: at('approvals'),
    AUDIT_FILE: at('audit', 'audit.jsonl'),
    CONNECTOR_DIR: at('connectors'),
    DATA_DIR: at('dataauth'),
    DATA_REQUESTS_FILE: at('data', 'requests.jsonl'),
    WEB_DATA_DIR: at('web-chat'),
  };
}

/** What all are told once a service runs: where it is, where it keeps its data, and by which token the market enters. */
function ofActive(slot: number): Partial<Record<ServiceName, NodeJS.ProcessEnv>> {
  const at = placeIn(slot);
  const { data, market, envsvc, release } = SLOTS[slot]!;
  const { ENV_TOKEN, RELEASE_ADMIN_TOKEN } = process.env;
  return {
    data: {
      DATA_BASE: addressOf(data),
      DATA_ACCESS_LOG: at('data', 'access.jsonl'),
      DATA_AUDIT_FILE: at('data', 'audit.jsonl'),
      ...dataKey(process.env.DATA_APIKEY?.trim() || workingCopyKey()),
    },
    market: { CENTER_BASE: addressOf(market), MARKET_BASE: addressOf(market), MARKET_DATA: at('market') },
    envsvc: {
      ENV_BASE: addressOf(envsvc),
      MARKET_ENV_BASE: addressOf(envsvc),
      ENV_DATA: at('envsvc'),
      ...(ENV_TOKEN && { MARKET_ENV_TOKEN: ENV_TOKEN }),
    },
    release: {
      RELEASE_BASE: addressOf(release),
      MARKET_RELEASE_BASE: addressOf(release),
      RELEASE_DATA: at('release'),
      ...(RELEASE_ADMIN_TOKEN && { MARKET_RELEASE_TOKEN: RELEASE_ADMIN_TOKEN }),
    },
  };
}

function placeIn(slot: number): (...parts: string[]) => string {
  return (...parts) => path.join(slotDir(slot), ...parts);
}

/** The key goes by two names, and each reader knows its own. */
export function dataKey(key: string): NodeJS.ProcessEnv {
  return key ? { DATA_APIKEY: key, DATA_API_KEY: key } : {};
}

function workingCopyKey(): string {
  return textOf(readJson(installPath('var', 'data-key.json'), {}, isRecord).key).trim();
}

/** The agent runtime of the installed client serves a working copy that has none. */
function agentRuntime(): NodeJS.ProcessEnv {
  const found = process.env.DAVUDOV_DSH_BIN ? null : resolveDsh();
  return found && found.kind !== 'working-copy' ? { DAVUDOV_DSH_BIN: found.file } : {};
}
