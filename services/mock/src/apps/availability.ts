import { Refusal, textOf } from '#common';
import { askService } from '#contracts/ask-service';
import { isValidAppId } from '#contracts/manifest';
import { publicApp } from '#contracts/market-apps';
import { marketBase, silenceOf } from '../market/base.ts';
import { ensureDevSession } from '../market/developer-sign-in.ts';
import { ownApps } from '../market/own-apps.ts';
import { listApps } from './folders.ts';
import { identityOf } from './identity.ts';

export interface FreeAppId {
  ok: true;
  appId: string;
  available: true;
  assigned: true;
  /** Whether the market could be asked. It checks by itself when the app is uploaded. */
  marketChecked: boolean;
  warning?: string;
}

export interface RefusedAppId {
  ok: false;
  code: 'bad_app_id' | 'app_id_taken';
  appId: string;
  marketChecked: boolean;
  message: string;
  scope?: 'local' | 'market';
  suggestion?: string;
}

export const BAD_APP_ID = '应用 ID 需小写字母开头、只含 a-z0-9-，长度 2–39 位';

/** Whether an identity is free for an app, whose own folder does not count. A market out of reach never blocks. */
export async function assertAppIdAvailable(wanted: string, ownFolder = ''): Promise<FreeAppId | RefusedAppId> {
  const appId = wanted.trim();
  if (!isValidAppId(appId)) {
    return { ok: false, code: 'bad_app_id', appId, marketChecked: false, message: BAD_APP_ID };
  }
  const owner = listApps().find((app) => app.folder !== ownFolder && identityOf(app).appId === appId);
  if (owner) {
    return taken(appId, 'local', (hint) => `应用 ID「${appId}」在本机工作区已被占用（目录 ${owner.name}），${hint}`);
  }
  const market = await lookupMarketApp(appId);
  if (market.taken && !(await isOwn(appId))) {
    return taken(appId, 'market', (hint) => `应用 ID「${appId}」已在应用中心被占用，${hint}`);
  }
  const free = { ok: true, appId, available: true, assigned: true, marketChecked: market.checked } as const;
  if (market.checked) return free;
  const reason = market.message || '网络异常';
  return {
    ...free,
    warning: `应用中心不可达，未能校验全局唯一性（${reason}）；发布时市场仍会兜底`,
  };
}

/** The same for somebody who needs that identity now. */
export async function claimAppId(wanted: string, ownFolder: string): Promise<FreeAppId> {
  const found = await assertAppIdAvailable(wanted, ownFolder);
  if (found.ok) return found;
  const { code: reason, message, appId, suggestion = '' } = found;
  throw new Refusal('app_id_refused', message, { reason, appId, suggestion });
}

function taken(appId: string, scope: 'local' | 'market', words: (hint: string) => string): RefusedAppId {
  return {
    ok: false,
    code: 'app_id_taken',
    appId,
    scope,
    suggestion: suggestAppId(appId),
    marketChecked: scope === 'market',
    message: words(chooseAnother(appId)),
  };
}

export function chooseAnother(appId: string): string {
  return `请换一个（建议加站点/用途后缀，如 ${appId}-site2）`;
}

/** Asks the market whether it has an app of that identity. */
export async function lookupMarketApp(appId: string): Promise<{ taken: boolean; checked: boolean; message: string }> {
  const base = marketBase();
  const headers = { accept: 'application/json' };
  const reply = await askService(base, publicApp, { appId }, null, { headers, timeoutMs: 4000 });
  const checked = !reply.error && [200, 404].includes(reply.status);
  const words = reply.error ? silenceOf(base, reply) || '应用中心不可达' : `应用中心返回 HTTP ${reply.status}`;
  return { taken: checked && reply.status === 200, checked, message: checked ? '' : words };
}

/** An app that the user has published is no stranger to itself, also after its folder was replaced. */
async function isOwn(appId: string): Promise<boolean> {
  const developer = await ensureDevSession();
  return developer.ok && (await ownApps(developer.session)).apps.some((app) => textOf(app.appId) === appId);
}

const LONGEST_APP_ID = 39;

/** Another identity that no app of this workspace has. The market is not asked. */
export function suggestAppId(appId: string): string {
  const base = appId.replace(/-+$/, '');
  const known = new Set(listApps().map((app) => identityOf(app).appId));
  for (let n = 2; n <= 9; n++) {
    const next = `${base}-${n}`;
    if (next.length <= LONGEST_APP_ID && isValidAppId(next) && !known.has(next)) return next;
  }
  return `${base.slice(0, LONGEST_APP_ID - 5)}-${Date.now().toString(36).slice(-4)}`;
}
