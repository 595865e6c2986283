/*
 * Draws the form for requesting data and sends it. The ticks, the purpose and the errors live in
 * the wish, which the handlers change in place before they ask for a redraw. Sending runs through
 * validateApply, requestOf and requestKey; success loads the status again and moves on to the
 * pending view, while a refusal is sorted to the part of the form it concerns. The form has no
 * field for a contact, so a complaint about one appears with the data rows.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { live } from 'lit/directives/live.js';
import { type Reply, statusTag, whileBusy } from '#kit';
import { displayName } from '../../cards/app-words.ts';
import { missingReadings } from '../../cards/data-words.ts';
import { requestKey } from '../../data/apps/app-keys.ts';
import { deviceTypeName, domainName } from '../data-scopes.ts';
import { callout } from './callouts.ts';
import { catalogPicker, loadCatalog } from './catalog-picker.ts';
import { loadData } from './load.ts';
import { type Config, type Slot, say, type WantedRow, type Wish } from './records.ts';
import { PURPOSE_PRESETS, presetOf, requestOf, selectedRows, validateApply } from './wish.ts';

/** The request for data, put together by ticking: nothing has to be written. */
export function applyView(config: Config, wish: Wish): TemplateResult {
  const { rows, extra, errors, writeAck } = wish;
  // Wraps each edit in the same three steps. The error of the edited slot is dropped at once,
  // while those of other slots stay until the next submission.
  const change = (slot: Slot, work: () => void) => () => {
    work();
    delete errors[slot];
    config.redraw();
  };
  const toggle = (row: WantedRow) => change('scopes', () => (row.checked = !row.checked));
  // Redraws before the catalogue is asked for, so the picker opens with its loading text. On later
  // presses loadCatalog returns at once.
  const openPicker = () => {
    wish.picker.open = !wish.picker.open;
    config.redraw();
    void loadCatalog(config);
  };
  // Includes the locked rows, so the counts below cover data that is already granted as well as
  // what is new.
  const selected = selectedRows(wish);
  const writing = selected.filter(({ access }) => access === 'write').length;
  // Only a warning: an incomplete set of readings doesn't keep the request from being sent.
  const gap = missingReadings(selected, ({ deviceType }) => deviceTypeName(deviceType));
  // Something must be ticked, and one row with write access is enough to require the confirmation.
  // Three read rows can be sent as they are; add control and the button waits for writeAck.
  const canSend = selected.length > 0 && (writing === 0 || writeAck);
  return html`
    <button type="button" class="quiet small" @click=${() => config.go('config')}>← 返回应用配置</button>
    <header>
      <h3 tabindex="-1">申请使用数据</h3>
      <p class="hint">${displayName(config.app)} · 按顺序勾选，最后一键提交；不需要打字。</p>
    </header>
    ${callout('info', html`这是给这个应用的<b>数据使用申请</b>；某个用户能看哪些数据，请去「数据目录 → 数据申请」。`)}
    <section data-slot="scopes">
      <h4>① 要用哪些数据？ <span class="hint">默认已全选，不要的取消勾选</span></h4>
      ${rows.length ? nothing : html`<p>这个应用没有预置数据项，请在下面从数据目录添加。</p>`}
      <div class="wanted">${[...rows, ...extra].map((row) => wantedRow(row, toggle(row)))}</div>
      <div class="row">
        <button type="button" class="small" aria-expanded=${wish.picker.open} @click=${openPicker}>＋ 还要别的数据？点这里加</button>
        <span class="hint" role="status">已选 ${selected.length} 项${writing ? `（含 ${writing} 项可写）` : ''}</span>
      </div>
      ${catalogPicker(config, wish)} ${gap ? html`<p class="notice warn" role="status">${gap}</p>` : nothing} ${fault(errors.scopes)}
    </section>
    <section>
      <h4>② 用来做什么？ <span class="hint">选一个就行</span></h4>
      <div class="presets" role="radiogroup" aria-label="申请用途">
        ${PURPOSE_PRESETS.map(
          ({ id, label, about }) => html`<label>
            <input type="radio" name="preset" .checked=${live(id === wish.preset)}
              @change=${change('preset', () => (wish.preset = id))}>
            <b>${label}</b><span class="hint">${about}</span>
          </label>`,
        )}
      </div>
      ${fault(errors.preset)}
    </section>
    ${
      writing
        ? html`<section data-slot="writeAck">
            <h4>本次包含「可控制设备」权限，需要你确认一次</h4>
            <label class="row">
              <input type="checkbox" .checked=${live(writeAck)} @change=${change('writeAck', () => (wish.writeAck = !writeAck))}>
              我知道这会让应用能启停设备，每次操作仍然要人工确认并留审计。
            </label>
            ${fault(errors.writeAck)}
          </section>`
        : nothing
    }
    <footer class="row">
      <span class="grow">将申请 ${selected.length} 项数据 · 用途：${presetOf(wish).label} · 有效期 1 年</span>
      <button type="button" @click=${() => config.go('config')}>取消</button>
      <button type="button" class="primary" ?disabled=${!canSend} @click=${whileBusy(() => submitApply(config, wish))}>提交申请</button>
    </footer>
    ${fault(errors.form)}`;
}

const fault = (text = '') => (text ? html`<p class="fault" role="alert">${text}</p>` : nothing);

/**
 * Keyed by the shown name that domainName returns, not by the domain id, so a change of those
 * names must be made here too. Other names fall back to a general text.
 */
const ABOUT: Readonly<Record<string, string>> = {
  设备台账: '有哪些设备、在不在线',
  实时点位: '当前数值和状态',
  运维状态: '在线、检修、抑制',
};

function wantedRow({ domain, access, checked, locked, source }: WantedRow, toggle: () => void): TemplateResult {
  const name = domainName(domain);
  const writes = access === 'write';
  // live compares with the box as it is now in the page, since a click has changed it behind the
  // template's back. A locked row is disabled, so data already granted can't be unticked.
  return html`<label>
    <input type="checkbox" .checked=${live(checked)} ?disabled=${locked} @change=${toggle}>
    <b>${name}</b> ${writes ? html`<span class="tag bad">可写</span>` : nothing}
    <span class="hint grow">${writes ? '可以让应用控制设备（需审批）' : (ABOUT[name] ?? '只读数据')}</span>
    ${locked ? statusTag('ok', '已授权') : nothing} ${source === 'catalog' ? html`<span class="tag">目录</span>` : nothing}
  </label>`;
}

async function submitApply(config: Config, wish: Wish): Promise<void> {
  // Replaces all errors of the last attempt, including a refusal shown under the form, before
  // deciding whether to send.
  wish.errors = validateApply(wish);
  if (Object.keys(wish.errors).length) return config.redraw();
  say(config, '正在提交申请…');
  const reply = await requestKey(config.app.name, requestOf(wish, displayName(config.app)));
  if (!reply.ok) return refused(config, wish, reply);
  const { request } = reply.data;
  config.sent = request;
  config.writeBack = { tried: false, notice: '' }; // another key will come of it
  // The status is loaded before the view changes, so the pending view has the new request to show.
  await loadData(config);
  config.go('pending');
  // Must follow go, which empties the message.
  say(config, request?.id ? `申请已提交：${request.id}` : '申请已提交，等待审批。', 'ok');
}

/** Which part of the form a refusal of the market is about. */
const SLOTS: Readonly<Record<string, Slot>> = {
  purpose_too_short: 'preset',
  purpose_too_long: 'preset',
  write_purpose_required: 'writeAck',
  contact_required: 'scopes',
  dataScopes_required: 'scopes',
};

/**
 * Wording for a refusal that brings no usable message of its own. Status 0 means that no answer
 * came back.
 */
const USUAL: Readonly<Record<number, string>> = {
  0: '网关不可达，申请未提交。',
  401: '请先在左下角登录Tarnello 账号，再申请数据授权。',
  403: '只能给自己的应用申请数据授权。',
};

function refused(config: Config, wish: Wish, { status, message, body }: Reply<unknown>): void {
  // The code may come as error or as reason. An unknown or absent one gives no slot, and the text
  // then belongs to the whole form.
  const slot = SLOTS[String(body?.error ?? body?.reason)];
  // With status 0 the reply's message is dropped in favour of the fixed wording.
  const said = status ? message : '';
  // The reply's own message wins, then the hint for a slot, then the usual text. A 403 without
  // message or slot reads 只能给自己的应用申请数据授权。, a 500 reads 提交失败（HTTP 500）。
  const text = said || (slot ? '请检查这一项。' : USUAL[status] || `提交失败（HTTP ${status}）。`);
  wish.errors[slot ?? 'form'] = text;
  // A fault shown at its slot isn't repeated at the top; the empty text also takes away the notice
  // that the request is being sent.
  say(config, slot ? '' : text, 'bad');
}
