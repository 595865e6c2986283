import path from 'node:path';
import { installPath } from '#common';
import { userDataRoot } from '#profile';

/**
 * What environment variables tell the gateway, one function a setting, read at every use: signing in and switching to
 * another project change some while it runs (`accounts/process-values.ts`). `docs/client-settings.md` says what each is
 * for, beside those that the packages read.
 */

export const host = () => text('MOCK_HOST') || '127.0.0.1';
export const port = () => Number(text('MOCK_PORT') || 18080);
export const role = () => text('MOCK_ROLE') || 'primary';
export const pagesPort = () => text('WEB_PORT');

export const platformTokens = () =>
  text('MOCK_TOKENS')
    .split(',')
    .map((token) => token.trim())
    .filter(Boolean);
export const admitsThisMachine = () => process.env.AUTH_LOCAL_LOOPBACK !== '0';
export const believesAppIds = () => isOn('AUTH_LEGACY_APPID');
export const adminToken = () => text('DATA_AUTH_ADMIN_TOKEN');
/** Known to the desktop program alone. */
export const desktopToken = () => text('DAVUDOV_LOCAL_TOKEN');

export const permission = () => text('CAP_PERMISSION').toLowerCase() || 'standard';
export const isPermissionTrusted = () => isOn('CAP_PERMISSION_TRUSTED');
export const allowsFullFileAccess = () => isOn('DAVUDOV_FULL_FILE_ACCESS');
export const isDemo = () => isOn('DAVUDOV_DEMO');

/** Empty where the project's settings name the service, as they do for whoever signs in. */
export const dataBase = (name: 'DATA_BASE' | 'DAVUDOV_DATA_BASE') => text(name);
export const dataKey = (name: 'DATA_API_KEY' | 'DATA_APIKEY') => text(name);
export const marketBase = () => text('MARKET_BASE');
export const marketToken = () => text('MARKET_TOKEN');

export const modelKey = () => text('DEEPSEEK_API_KEY');
export const modelVendor = () => text('MODEL_VENDOR_BASE') || 'https://api.deepseek.com';
/** 0 takes any free one. */
export const workbenchPort = () => text('DSH_WEB_PORT') || '0';

/** The private key that signs an app which a script publishes; empty for none. */
export const appSignKey = () => text('APP_SIGN_KEY');
/** The market's public key; without it no app is upgraded. */
export const appTrustKey = () => text('APP_UPDATE_TRUST_PUB');

export const chatDatabaseFile = () => file('DAVUDOV_CHAT_DB') || path.join(userDataRoot(), 'chat', 'davudov-chat.db');
export const chatBackend = () => (text('DAVUDOV_CHAT_STORE_BACKEND').toLowerCase() === 'jsonl' ? 'jsonl' : 'sqlite');
export const sessionIndexFile = () => file('DAVUDOV_SESSION_INDEX') || installPath('var', 'sessions', 'index.jsonl');
/** Empty: beside the workspace. */
export const changeSnapshotFolder = () => file('DAVUDOV_CHANGE_SNAPSHOT_DIR');
/** As it was given, for people to read; empty for the usual place. */
export const schedulesFile = () => text('DAVUDOV_SCHEDULES_FILE');
export const scheduleTickMs = () => Math.max(Number(text('DAVUDOV_SCHEDULE_TICK_MS')) || 10_000, 1000);
export const appBackupFolder = () => file('APP_BACKUP_DIR') || installPath('var', 'apps-backup');
export const developerSessionFile = () =>
  file('DAVUDOV_MARKET_SESSION') || installPath('var', 'market', 'dev-session.json');
export const feedbackFile = () => file('DAVUDOV_FEEDBACK_FILE') || installPath('var', 'feedback', 'feedback.jsonl');
export const versionHistoryFile = () => file('DAVUDOV_VERSION_HISTORY') || installPath('var', 'version-history.json');
export const auditFile = () => file('AUDIT_FILE') || installPath('var', 'audit', 'audit.jsonl');
export const capabilityFile = () =>
  file('CAPABILITY_FILE') || path.join(import.meta.dirname, 'real', 'capabilities-06-07.json');

export interface HealthSettings {
  /** How long a service may take to say that it is there, and from when on it counts as slow. */
  timeoutMs: number;
  slowMs: number;
  /** How long its answer holds. */
  cacheMs: number;
}

export function healthSettings(env = process.env): HealthSettings {
  const number = (text: string | undefined, fallback: number) => {
    const value = Number(text);
    return text === undefined || Number.isNaN(value) ? fallback : value;
  };
  return {
    timeoutMs: Math.max(500, number(env.SERVICES_HEALTH_TIMEOUT_MS || undefined, 8000)),
    slowMs: Math.max(500, number(env.SERVICES_SLOW_MS || undefined, 3000)),
    cacheMs: Math.max(0, number(env.SERVICES_HEALTH_CACHE_MS, 5000)),
  };
}

function text(name: string): string {
  return process.env[name]?.trim() ?? '';
}

function file(name: string): string {
  return text(name) && path.resolve(text(name));
}

/** Whatever widens rights wants exactly this value. */
function isOn(name: string): boolean {
  return process.env[name] === '1';
}
