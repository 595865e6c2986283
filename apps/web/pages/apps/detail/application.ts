/*
 * Builds the form for requesting a data key and sends what was filled in. The declared scopes
 * become ticks, the scopes already granted are shown beside them as fixed, and both go into the
 * request. The request is tried at the market directly and goes through the gateway only if the
 * market's answer is one of a few statuses. After success the form is given up, the panel closed
 * and the key data read again.
 */
import { html, render } from 'lit';
import type { KeyWish } from '#contracts/app-keys';
import type { DataScope } from '#contracts/dataauth';
import { type Control, form, statusTag } from '#kit';
import { keptScopes, termForAll } from '../../cards/key-scopes.ts';
import { requestKey, requestKeyAtMarket } from '../../data/apps/app-keys.ts';
import { scopeText } from '../data-scopes.ts';
import { loadKey } from './key-data.ts';
import { reasonOf } from './load.ts';
import type { Detail } from './records.ts';
import { type DeclaredScopeRow, declaredScopeRows, grantedScopes, scopeRowLabel } from './scopes.ts';

/**
 * Counts characters (UTF-16 units), not words: a text of exactly 10 passes, one of 9 doesn't.
 */
const WORDS_MIN = 10;

/**
 * The form in which an app's developer asks for a data key. What was written in it outlives every redraw. `sent` tells
 * that the next request wants a form of its own.
 */
export function applicationForm(detail: Detail, leave: () => void, sent: () => void) {
  const { app, appId, account } = detail;
  const { rows, fallback } = declaredScopeRows(app.manifest);
  const granted = grantedScopes(app.manifest, detail.key.data);
  // The write purpose kept from the present key data is sent again when the write tick is not set,
  // so that such a request doesn't go out with an empty one.
  const kept = detail.key.data ? keptScopes(detail.key.data).writePurpose : '';
  const whole = '应用清单没有声明具体范围，这里按全部数据域（只读）申请；请在用途里说明为什么需要。';
  return form({
    fields: [
      {
        name: 'scopes',
        label: '数据范围（至少选 1 项）',
        control: ticks(rows, granted),
        hint: fallback ? whole : undefined,
        wide: true,
      },
      {
        name: 'purpose',
        label: '用途（必填，至少 10 个字，审批人主要看这一段）',
        kind: 'area',
        maxLength: 300,
        placeholder: '例如：在值班大屏上查看泵站运行状态与故障告警，用于当班处置。',
        wide: true,
      },
      {
        name: 'days',
        label: '使用期限',
        kind: 'choice',
        value: '365',
        options: ['90', '180', '365'].map((value) => ({ value, label: `${value} 天` })),
        hint: detail.key.data?.status === 'approved' && termForAll(detail.key.data.key?.expiresAt),
      },
      {
        name: 'contact',
        label: '联系人（必填）',
        value: account?.email || account?.currentUser || '',
        placeholder: '邮箱或姓名',
        maxLength: 120,
      },
      { name: 'write', label: '需要写权限（控制下发；需要额外说明）', kind: 'tick', wide: true },
      {
        name: 'writePurpose',
        label: '写权限说明（至少 10 个字，写清点位、二次确认与审计方式）',
        kind: 'area',
        rows: 2,
        maxLength: 500,
        placeholder: '例如：仅对 3 台排水泵的启停做远程控制，操作前弹二次确认，每次写审计。',
        wide: true,
      },
      { name: 'note', label: '补充说明（选填）', kind: 'area', rows: 2, maxLength: 500, wide: true },
    ],
    // Gives the first complaint, or an empty text if the form may be sent. The write purpose
    // matters only once the write tick is set.
    check({ scopes, purpose, contact, write, writePurpose }) {
      if (!scopes.length) return '至少选择 1 项数据范围。';
      if (purpose.length < WORDS_MIN) return '用途至少 10 个字，写清在哪个场景用哪些数据。';
      if (!contact) return '请填写联系人（邮箱或姓名），审批人需要联系你。';
      if (!write || writePurpose.length >= WORDS_MIN) return '';
      return '勾选了写权限，请写清点位、二次确认与审计方式（至少 10 个字）。';
    },
    back: () => html`<button type="button" @click=${leave}>取消</button>`,
    submit: '提交申请',
    busy: '提交中…',
    failed: '提交失败',
    // The write tick raises each chosen scope to write; without it each keeps its declared access.
    // The `id` only serves the form's rows and is left out. Granted scopes are appended as they
    // are: two ticked rows and one granted scope make three entries.
    send: ({ scopes, purpose, days, contact, write, writePurpose, note }) =>
      submitKeyRequest(app.name, appId, {
        dataScopes: [
          ...scopes.map(({ id, access, ...scope }) => ({ ...scope, access: write ? ('write' as const) : access })),
          ...granted,
        ],
        purpose,
        writePurpose: write ? writePurpose : kept,
        days: Number(days),
        contact,
        note,
      }),
    // `sent` comes first so that the owner lets go of this form and the next opening builds an
    // empty one. The notice is set before the key is loaded, so the redraws that follow can show
    // it.
    async done() {
      sent();
      leave();
      detail.notice = '申请已提交，等待审批。';
      await loadKey(detail);
      detail.onChanged?.();
    },
  });
}

/** Answers of the market that say no more than that this browser is not the app's developer. */
const NOT_HERE = [0, 401, 403, 404, 405];

/** Asks the market itself if this browser may, else through the gateway. Gives what went wrong. */
async function submitKeyRequest(name: string, appId: string, wish: KeyWish): Promise<string> {
  const direct = await requestKeyAtMarket(appId, wish);
  if (direct.ok) return '';
  // Any other status is the market's own verdict on the request, so it is reported and the gateway
  // isn't asked.
  if (!NOT_HERE.includes(direct.status)) return reasonOf(direct);
  const reply = await requestKey(name, wish);
  // A reply that is ok but carries no request still counts as a failure.
  return reply.ok && reply.data.request ? '' : reasonOf(reply);
}

/** A tick for each scope, all of them set. What has been granted can't be taken out. */
function ticks(rows: DeclaredScopeRow[], granted: DataScope[]): Control<DeclaredScopeRow[]> {
  // Rendered once into an element of its own, so the boxes keep their ticks however often the
  // surrounding drawer is redrawn.
  const element = document.createElement('div');
  element.className = 'ticks';
  const row = (one: DeclaredScopeRow) => html`<label><input type="checkbox" checked> ${scopeRowLabel(one)}</label>`;
  const fixed = (one: DataScope) =>
    html`<label><input type="checkbox" checked disabled> ${scopeText(one)} ${statusTag('ok', '已授权')}</label>`;
  render([...rows.map(row), ...granted.map(fixed)], element);
  // Declared rows are rendered before granted ones, so box and row share an index. With two rows
  // and one granted scope, boxes 0 and 1 belong to the rows and box 2 is the fixed one, which
  // `value` never reads. Changing the render order would break this.
  const boxes = element.querySelectorAll('input');
  return {
    element,
    get value() {
      return rows.filter((_, index) => boxes[index]!.checked);
    },
    clear() {},
  };
}
