import { asRecord } from '#common';
import { type AppKeyRequest, fileKeyRequest, withdrawKeyRequest } from '#contracts/app-keys';
import type { Call, PathValues } from '#contracts/call';
import { MarketRefusal } from '../../market/refusal.ts';
import type { WorkspaceApp } from '../folders.ts';
import { identityOf } from '../identity.ts';
import { askForKeys } from './key-market.ts';

/** The market's answer as it came: it has the checks and the words. */
interface Relay {
  status: number;
  body: unknown;
}

/** Asks the market's approvers for data on behalf of an app, under the app's own identity whatever the page says. */
export function requestData(app: WorkspaceApp, wanted: unknown): Promise<Relay> {
  const { dataScopes, purpose, writePurpose, days, contact, note } = asRecord(wanted);
  const request = { appId: identityOf(app).appId, dataScopes, purpose, writePurpose, days, contact, note };
  return relay(fileKeyRequest, {}, request as AppKeyRequest, '应用中心不可达，申请未提交');
}

export function withdrawRequest(id: string): Promise<Relay> {
  return relay(withdrawKeyRequest, { id }, null, '应用中心不可达，撤回未执行');
}

async function relay<Sent>(call: Call<Sent>, values: PathValues, sent: Sent, notDone: string): Promise<Relay> {
  const { status, json, failure } = await askForKeys(call, values, sent);
  if (failure) throw new MarketRefusal(503, failure.reason, failure.message || notDone);
  return { status, body: json ?? { code: status, message: '应用中心返回异常' } };
}
