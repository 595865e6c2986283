/*
 * Lets the user pick a capability from a list and call it with parameters. `state` holds the list;
 * caller draws it and comes back to select and invoke. Nothing watches `state`, so loadCaps has to
 * call redraw after changing it. It runs at the start and again for the reload button, another
 * base or a newly entered key. Both loadCaps and invoke ask dataMode which of two services to
 * address.
 */
import '../client/page.ts';
import { html } from 'lit';
import { type CapabilityEntry, type CapabilitySummary, callCapability, listCapabilities } from '#contracts/capability';
import { invokeCapability, openCapabilities } from '#contracts/data-service';
import { clockSeconds, latest, pageState, whileBusy } from '#kit';
import { type CallResult, caller } from '../cards/caller.ts';
import { askAtField, dataMode } from '../cards/plane.ts';
import { $, badge } from '../client/index.ts';
import { api, bindKeyInput } from './key.ts';
import { SAMPLES } from './samples.ts';
import { loadScopeInfo } from './scope.ts';

/** Only the gateway's own list says whether a capability can be called yet, and describes it. */
type Capability = CapabilitySummary & Partial<Pick<CapabilityEntry, 'implemented' | 'description'>>;

/**
 * `loading` begins as true, so that a draw before the first answer doesn't claim that the list is
 * empty.
 */
const state = { capabilities: [] as Capability[], loading: true, fault: '' };
const newest = latest();

askAtField();
const redraw = caller<Capability>({
  items: () => state.capabilities,
  entry: ({ id, title, access, sensitivity, implemented }) => html`
    <b>${title}</b><code>${id}</code><span>${access} / ${sensitivity}${implemented === false ? ' · 未实现' : ''}</span>`,
  sample: ({ id }) => SAMPLES[id] ?? {},
  chosen: select,
  call: invoke,
  // Asked for only while the list is empty, so a reload leaves the old entries in view. Loading is
  // tested first because the fault of the read before stays in `state` until the next answer.
  instead: () => {
    if (state.loading) return pageState({ state: 'loading' });
    if (state.fault) return pageState({ state: 'failed', text: state.fault, act: loadCaps });
    return pageState({ state: 'empty', text: '没有可用的能力', more: '检查数据 KEY 的授权范围。' });
  },
});
bindKeyInput(loadCaps);
$('reload').addEventListener('click', whileBusy(loadCaps));
$('base').addEventListener('change', loadCaps);
void loadCaps();

async function loadCaps(): Promise<void> {
  const signal = newest();
  state.loading = true;
  badge('加载能力清单…');
  redraw();
  // Not awaited: the line about the scope fills itself in and must not hold up the list.
  void loadScopeInfo();
  const { status, json } = (await dataMode()) === 'v1' ? await api(openCapabilities) : await api(listCapabilities);
  // A newer load will set the state and draw, so this answer is dropped whole.
  if (signal.aborted) return;
  // Success is code 0 in the body, whatever the HTTP status: a 200 with another code is a failure.
  const ok = json?.code === 0;
  state.loading = false;
  // The service's own message goes first. Without one, a status of 502 reads `HTTP 502`, and a
  // status of 0 says that nothing answered.
  state.fault = ok ? '' : json?.message || (status ? `HTTP ${status}` : '接口没有响应');
  state.capabilities = ok ? (json.data?.capabilities ?? []) : [];
  const time = clockSeconds();
  if (ok) badge(`已加载 · ${state.capabilities.length} 个能力 · ${time}`, 'ok');
  else badge(`加载失败：${state.fault}`, 'bad');
  redraw();
}

/**
 * The default for the description clears the text of the capability chosen before.
 */
function select({ id, title, access, sensitivity, description = '' }: Capability): void {
  $('name').textContent = title;
  $('capId').textContent = id;
  $('access').textContent = `${access} / ${sensitivity}`;
  $('access').hidden = false;
  $('about').textContent = description;
}

/**
 * Without parsed JSON the raw text is shown, as a quoted string.
 */
async function invoke({ id }: Capability, params: unknown): Promise<CallResult> {
  const call = (await dataMode()) === 'v1' ? invokeCapability : callCapability;
  const { status, text, json, ms } = await api(call, { capId: id }, params);
  const ok = json?.code === 0;
  return {
    timing: `${ok ? '成功' : '失败'} · ${status ? `HTTP ${status}` : '没有响应'} · ${ms} ms`,
    tone: ok ? 'ok' : 'bad',
    answer: JSON.stringify(json ?? text, null, 2),
  };
}
