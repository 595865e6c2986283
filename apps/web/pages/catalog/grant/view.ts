/*
 * Draws the content of the grant drawer: the form, the tree of scopes to tick, the user's
 * requests, the chosen app's use of data and the links for exporting gaps. It loads nothing itself
 * but draws what the shared grant object holds at that moment. Choosing an app, ticking and
 * sending go out through the actions handed in, while term and purpose are written straight into
 * grant. A change therefore shows up at the next redraw by the caller.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { live } from 'lit/directives/live.js';
import type { AppDataUsage } from '#contracts/capability';
import type { SystemNode } from '#contracts/catalog-views';
import type { DataRequest } from '#contracts/data-service';
import { dayAndTime, orDash, pageState } from '#kit';
import { progressTag } from '../../cards/data-requests.ts';
import { gapsUrl } from '../../data/station/catalog.ts';
import { figure, pointCount } from '../figures.ts';
import { state } from '../state.ts';
import { grant } from './state.ts';

/**
 * What the form leaves to its owner. The id given to pick is the whole scope, system|device
 * type|data domain, in the form that wishesOf splits again.
 */
export interface GrantActions {
  chooseApp(appId: string): void;
  pick(id: string, isPicked: boolean): void;
  submit(): void;
}

/**
 * In days. The initial term in grant has to be among these, or no option would be marked as
 * selected.
 */
const TERMS = [30, 90, 365];

export function grantForm(actions: GrantActions): TemplateResult {
  if (!grant.loaded) return pageState({ state: 'loading', text: '加载目录节点与应用清单…' });
  const { apps, appId, days, purpose, adminUrl, message, sending } = grant;
  // An app that is listed twice gets one option.
  const ids = [...new Set(apps.map(({ appId }) => appId))];
  // Term and purpose are stored without a redraw, as the fields already show them; submit reads
  // them from grant. A term that isn't a number, or is 0, becomes 365. For the use of data there
  // are three cases without figures: no app chosen, an error, or neither, which means that reading
  // is still going on.
  return html`
    <div class="ask">
      <label>应用
        <select @change=${(event: Event) => actions.chooseApp(typed(event))}>
          ${ids.length ? ids.map((id) => html`<option value=${id} .selected=${id === appId}>${id}</option>`) : html`<option value="">（无应用）</option>`}
        </select>
      </label>
      <label>期限
        <select @change=${(event: Event) => Object.assign(grant, { days: Number(typed(event)) || 365 })}>
          ${TERMS.map((term) => html`<option value=${term} .selected=${term === days}>${term} 天</option>`)}
        </select>
      </label>
      <label class="whole">用途
        <input placeholder="例如：水泵监控页展示运行状态与水位" .value=${purpose} autocomplete="off"
          @input=${(event: Event) => Object.assign(grant, { purpose: typed(event) })}>
      </label>
      <button type="button" class="primary" ?disabled=${sending} @click=${actions.submit}>提交数据申请</button>
      <p class="said ${message.tone}" role="status">${message.text}</p>
    </div>
    <p class="hint">客户端只提交申请；数据目录服务管理员审批后签发应用 KEY${adminUrl ? html`（在 <a href=${adminUrl} target="_blank" rel="noreferrer">${adminUrl}</a> 操作）。` : '。'}</p>
    ${scopeTree(actions)}
    <h3>我的申请</h3>
    ${requestList()}
    <h3>按应用看：用了哪些数据（授权 ∩ 审计）</h3>
    ${grant.usage ? usageOf(grant.usage) : html`<p class="hint">${appId ? grant.usageError || '正在读取…' : '选择应用后显示'}</p>`}
    <h3>缺口导出（未接入清单，可直接变成接入工单）</h3>
    <p class="row">
      <a href=${gapsUrl('csv', state.scale)} download>CSV（Excel 直开）</a>
      <a href=${gapsUrl('md', state.scale)} download>Markdown</a>
      <a href=${gapsUrl('json', state.scale)} target="_blank" rel="noreferrer">JSON</a>
    </p>`;
}

function typed({ target }: Event): string {
  return (target as HTMLInputElement | HTMLSelectElement).value;
}

function scopeTree(actions: GrantActions): TemplateResult {
  // The type guard lets the tree read deviceTypes, which it needs for its boxes. Nodes in another
  // state are listed by name below, with nothing to tick.
  const connected = grant.nodes.filter((node): node is SystemNode => node.state === 'connected');
  const others = grant.nodes.filter((node) => node.state !== 'connected');
  // The advice to run the generator is for a catalogue that was read without a fault and has no
  // connected system; otherwise the fault is told.
  const why = grant.nodesFault || '先运行目录生成工具 tools/gen-rail-catalog';
  return html`
    <h3>可申请的数据范围（系统 × 设备类型 × 数据域）</h3>
    <p class="hint">勾选需要的数据域；带「写」标记的会按写操作审批处理（仍需能力层审批）</p>
    ${connected.length ? connected.map((node) => systemScopes(node, actions)) : html`<p>目录为空（${why}）</p>`}
    ${
      others.length
        ? html`<p class="chips"><span class="hint">未接入系统（置灰不可授权）：</span>${others.map(
            ({ system, systemName }) => html`<span class="tag">${systemName} ${system}</span>`,
          )}</p>`
        : nothing
    }`;
}

function systemScopes(
  { system, systemName, devices, deviceTypes }: SystemNode,
  { pick }: GrantActions,
): TemplateResult {
  // Ticking a box doesn't redraw, so lit still remembers it as unticked. If another app is then
  // chosen and the picks are cleared, lit would see false after false and leave the tick standing.
  // live() compares with the box itself and takes the tick away. Domains with write access are
  // marked, because they are approved as write operations.
  return html`
    <details>
      <summary>${systemName} <span class="muted">${system} · ${figure(devices)} 台</span></summary>
      ${
        deviceTypes?.length
          ? deviceTypes.map(
              (type) => html`
                <p class="hint">${type.deviceTypeName} · ${figure(type.devices)} 台 / ${pointCount(type.points)} 点位</p>
                <div class="chips">
                  ${type.dataDomains.map(({ id, title, access }) => {
                    const scope = [system, type.deviceType, id].join('|');
                    const tick = ({ target }: Event) => pick(scope, (target as HTMLInputElement).checked);
                    return html`
                      <label class=${access === 'write' ? 'tag warn' : 'tag'}>
                        <input type="checkbox" .checked=${live(grant.picked.has(scope))} @change=${tick}>${title}${access === 'write' ? html` <b>写</b>` : nothing}
                      </label>`;
                  })}
                </div>`,
            )
          : html`<p class="hint">该系统没有可授权设备类型</p>`
      }
    </details>`;
}

/**
 * Rows win over an error: the error is told when the list is empty, so that a failed reading isn't
 * taken for having no requests.
 */
function requestList(): TemplateResult {
  if (grant.requests.length) return html`<ul class="requests">${grant.requests.map(requestRow)}</ul>`;
  return grant.requestError
    ? html`<p class="notice bad" role="alert">查询申请失败：${grant.requestError}</p>`
    : html`<p class="hint">该应用还没有提交过数据申请</p>`;
}

/**
 * A request without a term is shown with 30 days. Progress goes through Number, so '40' gives 40%,
 * while a missing or unreadable one gives 0%.
 */
function requestRow({ system, category, status, purpose, days, progress, at }: DataRequest): TemplateResult {
  return html`
    <li>
      <div class="row"><b class="grow">${system} / ${category}</b>${progressTag(status)}</div>
      <p>用途：${orDash(purpose)} · ${days ?? 30} 天</p>
      <p class="hint">进度 ${Number(progress) || 0}% · ${dayAndTime(at)}</p>
    </li>`;
}

/**
 * Shows the first twelve nodes in the order they came. A node is marked as not granted when
 * granted is exactly false; where the field is missing, nothing is claimed.
 */
function usageOf({ calls, denied, lastUsedAt, nodes, note }: AppDataUsage): TemplateResult {
  return html`
    <p>近 500 条审计：调用 <b>${calls ?? 0}</b> 次 · 拒绝 <b>${denied ?? 0}</b> 次 · 最近使用 ${orDash(lastUsedAt)}</p>
    <ul>
      ${(nodes ?? []).slice(0, 12).map(
        (node) => html`
          <li>${node.system} / ${node.deviceType} / ${node.dataDomain} — 调用 ${node.calls}，拒绝 ${node.denied}${node.granted === false ? html`<span class="warn-text">（未授权）</span>` : nothing}</li>`,
      )}
    </ul>
    ${note ? html`<p class="hint">${note}</p>` : nothing}`;
}
