/*
 * Handles the life of a data key from the market's side. A developer files a request, which
 * `approve`, `reject` or the withdraw route settles, and `summary` joins the latest request with
 * the key the data service holds. A client's account then trades a key id for a token through that
 * service. Requests live in one array that is also handed to the caller, while keys stay with the
 * data service.
 */
import { asRecord, fetchJson, newId, Refusal, recordsIn, textOf } from '#common';
import type { AppKeyRequest } from '#contracts/app-keys';
import { isValidAppId } from '#contracts/manifest';
import { answer, type RouteContext, type RouteSpec, route } from '#server';
import type { DataServiceDouble, IssuedKey } from '../data-service.ts';

/** Who asks the market, and whose an app is. */
export interface MarketIdentities {
  /** Refuses whoever isn't signed in. */
  account(ctx: RouteContext): { email: string; env?: 'viewer' | 'admin' };
  developer(ctx: RouteContext): string;
  /**
   * Undefined means that nobody owns the app yet as far as is known, which `own` below lets pass.
   */
  ownerOf(appId: string): string | undefined;
}

/** The market's half of data keys: tokens for apps, requests of developers, and what became of them. */
export interface MarketKeys {
  routes: RouteSpec[];
  /**
   * The live array the routes work on, oldest first, not a copy.
   */
  requests: AppKeyRequest[];
  /** What an approver does: the app gets a key for these devices. */
  approve(id: string, devices: string[]): IssuedKey;
  reject(id: string, reason: string): void;
}

export function createMarketKeys(who: MarketIdentities, data: DataServiceDouble | undefined): MarketKeys {
  const requests: AppKeyRequest[] = [];
  // Looked up only when needed, so without a data service requests can still be filed and
  // withdrawn; tokens, summaries and approvals are refused.
  const service = () => {
    if (data) return data;
    throw new Refusal('data_not_configured', '未配置 MARKET_DATA_BASE / MARKET_DATA_ADMIN_TOKEN');
  };
  // Every decision goes through here, so a request is settled only once: approving one that was
  // withdrawn throws before anything changes.
  const pending = (id: string) => {
    const found = requests.find((one) => one.id === id);
    if (!found) throw new Refusal('request_not_found', '申请单不存在');
    if (found.status !== 'pending') throw new Refusal('request_not_pending', '只有待审批的申请单可以处理');
    return found;
  };
  const own = (ctx: RouteContext, appId: string) => {
    const email = who.developer(ctx);
    const owner = who.ownerOf(appId);
    // An app without an owner passes, so a developer can ask for a key to an app that isn't
    // registered yet.
    if (owner && owner !== email) throw new Refusal('not_owner', `应用 ${appId} 属于其他开发者`);
    return email;
  };

  async function dataToken(ctx: RouteContext) {
    // Called for its refusal alone; any signed-in account may go on, developer or not.
    who.account(ctx);
    const appId = ctx.params.appId!;
    const key = service().keys.find(({ keyId }) => keyId === ctx.body?.keyId);
    if (!key) throw new Refusal('key_not_found', `数据服务没有这把 KEY：${ctx.body?.keyId}`);
    // Only keys of kind `app` are bound to one app. This comes before the check for revocation, so
    // a revoked key of another app is reported as `app_mismatch`.
    if (key.kind === 'app' && key.appId !== appId) throw new Refusal('app_mismatch', '应用 KEY 不可用：app_mismatch');
    if (key.revoked) throw new Refusal('key_revoked', '应用 KEY 不可用：key_revoked');
    const headers = { 'x-data-admin': service().adminToken };
    const { json } = await fetchJson(`${service().url}/data/v1/token`, { headers, body: { keyId: key.keyId } });
    return { appId, ...json.data };
  }

  function summary(ctx: RouteContext) {
    const appId = ctx.params.appId!;
    if (!isValidAppId(appId)) throw new Refusal('bad_app_id', 'appId 不合法');
    const email = own(ctx, appId);
    // `filter` returns a new array, so `reverse` puts the newest first here without disturbing the
    // shared order.
    const mine = requests.filter((one) => one.appId === appId && one.devId === email).reverse();
    // The last match wins, so a key issued later replaces an earlier one in the summary, even if
    // the later one is revoked.
    const issued = service().keys.findLast((key) => key.kind === 'app' && key.appId === appId);
    const latest = mine[0]?.status ?? 'none';
    // Other statuses count as `none`: after a withdrawal the app looks as if nobody had asked.
    const asked = ['pending', 'rejected'].includes(latest) ? latest : 'none';
    const key = issued && {
      keyId: issued.keyId,
      source: 'app',
      status: issued.revoked ? 'revoked' : 'active',
      expiresAt: null,
      grantId: 'g_1',
      scopeText: 'BAS',
      dataScopes: mine[0]?.dataScopes ?? [],
    };
    // An issued key outweighs the requests: with a working key and a newer pending request the
    // status is `approved`, and with a revoked key it is `revoked`. Only without a key does the
    // latest request decide.
    const status = issued ? (issued.revoked ? 'revoked' : 'approved') : asked;
    const grant = status === 'approved' ? { grantId: 'g_1', scopeText: 'BAS', dataScopes: [], expiresAt: null } : null;
    return { appId, status, key: key ?? null, grant, request: mine[0] ?? null, requests: mine, warnings: [] };
  }

  function file(ctx: RouteContext) {
    // The defaults stand in for missing fields only; a `null` that was sent stays `null`.
    const { appId, purpose, contact, dataScopes, writePurpose = '', days = 365, note = '' } = asRecord(ctx.body);
    if (!isValidAppId(textOf(appId))) throw new Refusal('bad_app_id', 'appId 不合法');
    const email = own(ctx, textOf(appId));
    if (recordsIn(dataScopes).length === 0) throw new Refusal('dataScopes_required', '至少选择 1 项数据范围');
    if (textOf(purpose).length < 10) throw new Refusal('purpose_too_short', '用途说明至少 10 个字');
    if (!textOf(contact)) throw new Refusal('contact_required', '联系人不能为空');
    const request = {
      id: newId('req_', 8),
      appId,
      dataScopes,
      purpose,
      writePurpose,
      days,
      contact,
      note,
      devId: email,
      requester: email,
      status: 'pending',
      keyId: null,
      reason: null,
      grant: null,
      createdAt: new Date().toISOString(),
      decidedAt: null,
      decidedBy: null,
    } as AppKeyRequest;
    requests.push(request);
    return answer({ status: 201, data: { request, existing: false } });
  }

  // The fixed date and name keep results equal from run to run. `decision` is spread last, so it
  // could replace them.
  const decide = (id: string, decision: Partial<AppKeyRequest>) =>
    Object.assign(pending(id), { decidedAt: '2027-03-01T00:00:00.000Z', decidedBy: '审批人', ...decision });
  return {
    requests,
    approve(id, devices) {
      // `pending` runs before `issue`, so a request that was already settled throws and no second
      // key is made. The key must come first because the request records its id.
      const key = service().issue(pending(id).appId, devices);
      decide(id, { status: 'approved', keyId: key.keyId });
      return key;
    },
    reject: (id, reason) => void decide(id, { status: 'rejected', reason }),
    routes: [
      route('POST', '/market/api/v1/apps/:appId/data-token', {}, dataToken),
      route('GET', '/market/api/v1/dev/apps/:appId/data-key', {}, summary),
      route('POST', '/market/api/v1/app-key-requests', {}, file),
      route('POST', '/market/api/v1/app-key-requests/:id/withdraw', {}, (ctx) => {
        const email = who.developer(ctx);
        const request = pending(ctx.params.id!);
        if (request.devId !== email) throw new Refusal('not_owner', '只能撤回自己的申请单');
        // Set directly rather than through `decide`, so `decidedAt` and `decidedBy` stay null:
        // nobody approved or rejected it.
        request.status = 'withdrawn';
        return { request };
      }),
    ],
  };
}
