/*
 * Passes a user's requests for data on to the data service and hands its status and body back,
 * refusals included. Both exported functions go through `askDataService`, which may try a second
 * time, and `ask`, which works out address, key and user anew on each try.
 */
import { asRecord, headerText, Refusal, textOf, withoutSlash } from '#common';
import { askService } from '#contracts/ask-service';
import type { Call } from '#contracts/call';
import * as calls from '#contracts/data-service';
import { isKeyEnded } from '#contracts/dataauth';
import { activeServiceProfile, servicesConfig } from '#profile';
import { renewDataKey } from '../../accounts/data-key.ts';
import { marketUser } from '../../accounts/market-session.ts';
import * as variables from '../../variables.ts';

/** What the data service answered. */
interface Relay {
  status: number;
  body: unknown;
}

/** The user's own requests for data. */
export function myDataRequests(): Promise<Relay> {
  return askDataService(calls.ownRequests, null);
}

/** Asks the data service's approvers for data in the name of the user who is signed in. */
export async function requestData(wanted: unknown): Promise<Relay> {
  if (!marketUser()?.email) {
    throw new Refusal('login_required', 'login_required（申请数据服务需要先登录Tarnello 账号）');
  }
  // Picking five fields drops whatever else the caller sent, such as a `status` or `requester`.
  const { appId, system, category, purpose, days } = asRecord(wanted);
  return askDataService(calls.fileRequest, { appId, system, category, purpose, days } as calls.DataWish);
}

async function askDataService<Sent>(call: Call<Sent>, sent: Sent): Promise<Relay> {
  const reply = await ask(call, sent);
  if (!isKeyEnded(asRecord(reply.body).reason)) return reply;
  // There are at most two tries. When the key can't be renewed, the first reply goes back, so the
  // caller still sees the service's own reason.
  return (await renewDataKey(servicesConfig().data)) ? ask(call, sent) : reply;
}

async function ask<Sent>(call: Call<Sent>, sent: Sent): Promise<Relay> {
  const { data } = activeServiceProfile().profile;
  // `||` lets an empty setting fall through to the next: `DATA_BASE`, the active profile,
  // `DAVUDOV_DATA_BASE`, then the local default.
  const named = variables.dataBase('DATA_BASE') || data.base || variables.dataBase('DAVUDOV_DATA_BASE');
  const base = withoutSlash(named || 'http://127.0.0.1:18100');
  const key = variables.dataKey('DATA_API_KEY') || variables.dataKey('DATA_APIKEY') || textOf(data.apiKey);
  if (!key) throw new Refusal('data_key_missing', '数据服务未配置 DATAAPIKEY（设置 → 工程与服务）');
  const email = marketUser()?.email;
  // Without a signed-in user the spread adds nothing, so the header is absent rather than empty.
  const headers = { 'x-data-api-key': key, ...(email && { 'x-user-email': headerText(email) }) };
  const reply = await askService(base, call, {}, sent, { headers, timeoutMs: 15_000 });
  if (reply.error) throw new Refusal('data_service_unreachable', `数据服务不可达：${reply.detail}`);
  return { status: reply.status, body: reply.json ?? {} };
}
