/*
 * Translates the answer about an app's data key into the assets, requests and warnings that the
 * page keeps for that app. A failed answer goes to `unconfirmed` and yields one warning; a good
 * one goes to appDataOf, where scopesOf picks the scopes and the status, and assetsOf makes a row
 * of each scope that names a domain. Usage is optional and only fills in the figures for last use.
 */
import { cutPoints } from '#common/text';
import type { DataKeyStatus } from '#contracts/app-keys';
import type { AppListItem } from '#contracts/apps';
import type { AppDataUsage } from '#contracts/capability';
import type { DataScope } from '#contracts/dataauth';
import type { Reply } from '#kit';
import { displayName } from '../../cards/app-words.ts';
import type { AppAsset, AppData, AssetStatus } from '../records.ts';

/** An app whose state nobody could confirm has no assets here, but a warning: that is no missing grant. */
export function unconfirmed(app: AppListItem, { status, message }: Reply<unknown>): AppData {
  const label = displayName(app);
  const warning = (code: string, text: string) => ({
    assets: [],
    requests: [],
    warnings: [{ appId: app.appId, name: label, code, message: text }],
  });
  if (status === 401 || status === 403) {
    return warning('login_required', `应用「${label}」的数据授权需要登录开发者账号后才能确认。`);
  }
  // Status 0 means that no HTTP answer came, so the text has no code to quote.
  if (status === 0) {
    return warning('unreachable', `本机网关不可达或读取超时，应用「${label}」的数据授权暂时无法确认。`);
  }
  const reason = message ? `：${cutPoints(message, 60)}` : '';
  return warning('unknown', `应用「${label}」的数据授权暂时无法确认（HTTP ${status}${reason}）。`);
}

export function appDataOf(app: AppListItem, told: DataKeyStatus, usage?: AppDataUsage): AppData {
  const [appId, name] = [app.appId, displayName(app)];
  const warnings = told.warnings.map(({ code, message }) => ({
    appId,
    name,
    code: code || 'warning',
    message: `应用「${name}」：${message || code || '状态未知'}`,
  }));
  const requests = told.requests.map((request) => ({ ...request, appName: name }));
  return { assets: assetsOf(appId, name, told, usage), requests, warnings };
}

function assetsOf(appId: string, appName: string, told: DataKeyStatus, usage?: AppDataUsage): AppAsset[] {
  // The key's own expiry goes before the grant's; null in both means that no end is known.
  const expiresAt = told.key?.expiresAt ?? told.grant?.expiresAt ?? null;
  const found = scopesOf(told, expiresAt);
  if (!found) return [];
  const { status, scopes } = found;
  return scopes.flatMap((scope) => {
    const domains = (scope.dataDomains ?? []).map(String).filter(Boolean);
    // A scope without domains opens nothing that could be shown, so it makes no row.
    if (!domains.length) return [];
    // The defaults step in for a missing field only; an empty system stays empty here and is put
    // under `*` when the rows are grouped.
    const { system = '*', deviceType = '*' } = scope;
    return {
      kind: 'app' as const,
      id: [appId, status, system, deviceType, domains.join('+')].join('|'),
      appId,
      appName,
      system,
      deviceType,
      domains,
      status,
      expiresAt,
      sourceText: told.status === 'inherited' ? `工程系统 KEY · ${appName}` : '',
      days: told.request?.days ?? null,
      lastUsedAt: usage?.lastUsedAt ?? null,
      usageNodes: usage?.nodes ?? [],
    };
  });
}

/** Which data an app has, or waits for, and in which state; nothing when it has none. */
function scopesOf(
  { status, key, grant, request }: DataKeyStatus,
  expiresAt: string | null,
): { status: AssetStatus; scopes: DataScope[] } | null {
  const keys = key?.dataScopes ?? [];
  // An empty list on the key counts like a missing key and lets the grant's scopes through.
  const granted = keys.length ? keys : (grant?.dataScopes ?? []);
  const asked = request?.dataScopes ?? [];
  switch (status) {
    case 'approved':
      // An approval whose end has passed is shown as expired. A date that can't be parsed gives
      // NaN, for which the comparison is false, so the row stays active.
      return { status: expiresAt && Date.parse(expiresAt) < Date.now() ? 'expired' : 'active', scopes: granted };
    case 'expired':
      return { status, scopes: granted };
    case 'inherited':
      return { status: 'active', scopes: keys };
    case 'pending':
      return { status, scopes: asked };
    case 'revoked':
    case 'unknown':
      // Without scopes on the key, the request still tells which data is meant.
      return { status, scopes: keys.length ? keys : asked };
    default:
      // States such as `none` and `rejected` end here and give no assets.
      return null;
  }
}
