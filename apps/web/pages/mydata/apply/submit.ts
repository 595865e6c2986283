/*
 * Sends the application form and turns the reply into a history row or a fault shown in the form.
 * submitApply validates first, locks the form through `applyForm.busy`, then asks either for an
 * app's data key or for the user's own data. Both ways end in a Sent, which is told apart by its
 * `line` key. On success the row is remembered locally and the form is emptied before the server's
 * list is read again and the requests tab opens.
 */
import type { DataRequest } from '#contracts/data-service';
import { displayName } from '../../cards/app-words.ts';
import { buildScopes } from '../../cards/data-words.ts';
import { keptScopes } from '../../cards/key-scopes.ts';
import { redrawParts } from '../../client/index.ts';
import { dataKeyStatus, requestKey } from '../../data/apps/app-keys.ts';
import { requestData } from '../../data/station/data-requests.ts';
import { loadOneAppDataKey, loadUserRequests, settle } from '../loading/refresh.ts';
import { selectTab } from '../navigation.ts';
import type { RequestRow } from '../records.ts';
import { appRow, rememberLocalRequest, userRow } from '../requests/rows.ts';
import { state } from '../state.ts';
import { categoryOf } from './assets.ts';
import { validate } from './check.ts';
import { applyForm, type Line, resetForm, selectedAssets, targetApp } from './form-state.ts';
import { refusalOf } from './refusals.ts';

const NO_ID = '申请已提交，但没有返回申请单号；请点右上角「刷新」查看申请记录。';

/** What became of a request: its line in the history, or where to say what went wrong. */
type Sent = RequestRow | { line: Line; text: string };

export async function submitApply(): Promise<void> {
  if (applyForm.busy) return;
  const isForUser = applyForm.target === 'user';
  const app = targetApp();
  applyForm.faults = validate({
    ...applyForm,
    isForUser,
    hasTarget: isForUser || Boolean(app),
    assets: selectedAssets(),
  });
  // One entry in the faults is enough to stop here, before anything is sent or locked.
  const [first] = Object.keys(applyForm.faults);
  if (first) return showFault();
  Object.assign(applyForm, { busy: true });
  state.newReqId = '';
  redrawParts();
  const sent = await (app ? askForApp(app.name, displayName(app)) : askForUser());
  applyForm.busy = false;
  if ('line' in sent) {
    applyForm.faults = { [sent.line]: sent.text };
    return showFault();
  }
  rememberLocalRequest(sent);
  state.newReqId = sent.id;
  resetForm();
  // Only the source that the request concerns is read again: this one app's key, or the user's own
  // requests.
  await (app ? loadOneAppDataKey(app) : loadUserRequests());
  settle();
  selectTab('requests', true);
  // The scroll waits a frame for the new row to be drawn; `?.` passes over a row that isn't there.
  requestAnimationFrame(() => {
    document.querySelector(`[data-request="${CSS.escape(sent.id)}"]`)?.scrollIntoView({ block: 'center' });
  });
}

function showFault(): void {
  redrawParts();
  requestAnimationFrame(() => document.querySelector('#apply .fault')?.scrollIntoView({ block: 'center' }));
}

async function askForUser(): Promise<Sent> {
  const assets = selectedAssets();
  // Taking the first asset's system for all of them relies on validate, which turns down an empty
  // selection and, for a user, assets from two systems.
  const wish = { system: assets[0]!.system, category: categoryOf(assets), purpose: applyForm.purpose.trim() };
  const reply = await requestData({ ...wish, days: Number(applyForm.days) });
  if (!reply.ok) return refusalOf(reply);
  const request: Partial<DataRequest> = reply.data ?? {};
  if (!request.id) return { line: 'form', text: NO_ID };
  // The present time stands in when the reply has no `at`; spread later, the reply's own value
  // wins.
  return userRow({ at: Date.now(), ...request } as DataRequest);
}

async function askForApp(name: string, label: string): Promise<Sent> {
  const { needWrite, purpose, writePurpose, days, contact } = applyForm;
  const status = await dataKeyStatus(name);
  // When the status can't be read, `kept` stays undefined and the request carries just the scopes
  // ticked now.
  const kept = status.ok && status.data ? keptScopes(status.data) : undefined;
  const reply = await requestKey(name, {
    dataScopes: [...buildScopes(selectedAssets(), needWrite), ...(kept?.scopes ?? [])],
    purpose: purpose.trim(),
    writePurpose: needWrite ? writePurpose.trim() : (kept?.writePurpose ?? ''),
    days: Number(days),
    contact: contact.trim(),
    note: '',
  });
  if (!reply.ok) return refusalOf(reply);
  const { request } = reply.data;
  return request?.id ? appRow(request, label) : { line: 'form', text: NO_ID };
}
