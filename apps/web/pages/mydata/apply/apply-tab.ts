/*
 * Draws the form with which a user asks for data, for themselves or for one of their apps. The
 * form keeps nothing itself: each input goes through `edit` into `applyForm`, which asks for a
 * redraw, and the fields then show what stands there. Faults are kept by line in the same place
 * and appear under the field they concern. Sending is left to `submitApply`.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { live } from 'lit/directives/live.js';
import { displayName } from '../../cards/app-words.ts';
import { termForAll } from '../../cards/key-scopes.ts';
import { toCatalog } from '../links.ts';
import { state } from '../state.ts';
import { applyForm, edit, type Line, mustWrite, openedAssets } from './form-state.ts';
import { picker } from './picker.ts';
import { submitApply } from './submit.ts';

export function applyTab(): TemplateResult {
  const { purpose, days, contact, needWrite, writePurpose, busy } = applyForm;
  // Makes the handler for one text field. It stores the text as typed, `days` included, and takes
  // away the fault of its line, which was about the old text.
  const typed = (name: 'purpose' | 'days' | 'contact' | 'writePurpose', line: Line) => (event: Event) =>
    edit({ [name]: (event.target as HTMLInputElement).value }, line);
  // `novalidate` keeps the browser's own checks from stopping the submit, so that faults are said
  // in the form's own lines. `live` compares with what the field really holds, not with what was
  // last drawn; without it a value set back by `resetForm` might not replace what the user has
  // typed.
  return html`
    <form class="card" id="apply" novalidate @submit=${submit}>
      <header>
        <h2>申请数据资产</h2>
        <p class="hint">勾选要用的数据资产，写清用途；提交后由应用市场管理员审批。</p>
      </header>
      ${targetField()}
      <div class="field" role="group" aria-label="数据资产">
        <span class="row"><span class="grow">数据资产 <i class="needed">必填</i></span>${toCatalog()}</span>
        ${picker()}${fault('assets')}
      </div>
      <label class="field">
        <span>用途 <i class="needed">必填</i></span>
        <textarea rows="3" maxlength="300" placeholder="说明要用这些数据做什么，例如：在值守大屏上查看水泵运行状态与故障告警（至少 6 个字）"
          .value=${live(purpose)} @input=${typed('purpose', 'purpose')}></textarea>
        ${fault('purpose')}
      </label>
      <div class="pair">
        <label class="field">
          <span>期限（天）</span>
          <input type="number" min="1" max="365" step="1" .value=${live(days)} @input=${typed('days', 'days')}>
          ${endsSooner(Number(days))}${fault('days')}
        </label>
        <label class="field">
          <span>联系人</span>
          <input maxlength="120" placeholder="姓名或邮箱，审批人会联系你" .value=${live(contact)} @input=${typed('contact', 'contact')}>
          ${fault('contact')}
        </label>
      </div>
      <div class="field">
        <label class="row">
          <input type="checkbox" .checked=${live(needWrite)} ?disabled=${mustWrite()} @change=${({ target }: Event) => edit({ needWrite: (target as HTMLInputElement).checked }, 'write')}>
          是否需要写权限（可控制设备）
        </label>
        <p class="hint">写权限需要额外说明；批准后仍受能力闸门与审计约束。</p>
        ${
          needWrite
            ? html`
              <label class="field">
                <span>写权限说明 <i class="needed">必填</i></span>
                <textarea rows="3" maxlength="300" placeholder="说明控制哪些设备、如何二次确认、如何留审计（至少 10 个字）"
                  .value=${live(writePurpose)} @input=${typed('writePurpose', 'write')}></textarea>
              </label>`
            : nothing
        }
        ${fault('write')}
      </div>
      ${fault('form')}
      <p><button class="primary" aria-busy=${busy}>提交申请</button></p>
    </form>
  `;
}

/** Where the app would lose what it has sooner than now. */
function endsSooner(days: number): TemplateResult | typeof nothing {
  // The first opened asset stands for all of them; its end is taken as the end of what the app
  // has.
  const [opened] = openedAssets();
  const end = opened?.expiresAt;
  // With 30 days asked for, an end in 10 days shows nothing, since the new term reaches further;
  // an end in 40 days shows the hint. Assets without an end show it for whatever number of days,
  // as each term is shorter than none.
  if (!opened || (end && Date.parse(end) <= Date.now() + days * 86_400_000)) return nothing;
  return html`<span class="hint">${termForAll(end)}</span>`;
}

function submit(event: Event): void {
  // Otherwise the browser would send the form itself and load the page anew, losing what was
  // typed.
  event.preventDefault();
  void submitApply();
}

function fault(line: Line): TemplateResult | typeof nothing {
  const text = applyForm.faults[line];
  return text ? html`<p class="fault" role="alert">${text}</p>` : nothing;
}

function targetField(): TemplateResult {
  // An app's option value is `app:` and its name, exactly as `targetApp` compares it; a change to
  // one side alone would leave the chosen app unfound.
  const { target } = applyForm;
  return html`
    <label class="field">
      <span>申请对象</span>
      <select @change=${({ target }: Event) => edit({ target: (target as HTMLSelectElement).value }, 'target')}>
        <option value="user" .selected=${live(target === 'user')}>我自己（用户级授权）</option>
        ${state.apps.map(
          (app) =>
            html`<option value="app:${app.name}" .selected=${live(target === `app:${app.name}`)}>应用：${displayName(app)}（${app.appId}）</option>`,
        )}
      </select>
      <span class="hint">${
        target === 'user'
          ? '用户级授权：给你本人开通数据查看权限，一次只能选同一个系统的资产。'
          : '应用级授权：批准后给应用签发数据 KEY，应用运行时用它取数；写权限需要额外说明。'
      }</span>
      ${fault('target')}
    </label>`;
}
