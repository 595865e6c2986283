/*
 * Renders the version part of the deploy form: a choice, a button that reads the versions again,
 * and a rule that depends on the environment type. loadVersions fills the lists in the shared
 * DeployState and calls update to redraw; choice picks a control from that state and writes the
 * user's pick back to deploy.version. While deploy.abort is set, the button and the control are
 * disabled.
 */
import { html, type TemplateResult } from 'lit';
import { live } from 'lit/directives/live.js';
import type { VersionRow } from '#contracts/market-apps';
import type { DeployState } from './deploy-state.ts';
import { loadVersions } from './versions.ts';

const VERSION_STATUS_TEXT: Record<string, string> = {
  dev: '开发版',
  review: '送审中',
  published: '已发布',
  offline: '已下架',
};

/** The versions to choose from. Where none are known, one can be written, but not where the review decides. */
export function versionField(deploy: DeployState, update: () => void): TemplateResult {
  const isStaging = deploy.env.envType === 'staging';
  const rule = isStaging
    ? 'staging 只能选择送审中 / 已发布 / 体验版版本'
    : 'dev / test 可选择全部未下架版本；线上 / 体验版标记以市场发布指针为准';
  return html`
    <div class="form-field">
      <label for="deployVersion">版本</label>
      <div class="row">
        <div class="grow">${choice(deploy, isStaging)}</div>
        <button type="button" title="重新读取已发布版本" ?disabled=${deploy.abort !== undefined}
          @click=${() => loadVersions(deploy, update)}>刷新版本</button>
      </div>
      <p class="hint">${rule}</p>
    </div>`;
}

/**
 * The order of the checks matters: loading hides everything else, and a list that is there wins
 * over the rest. Staging then stops at a plain hint, so a version can be typed in only for the
 * other types.
 */
function choice(deploy: DeployState, isStaging: boolean): TemplateResult {
  const { versions, versionsAll, version, versionsLoading, versionsError, abort } = deploy;
  // Writes the state without a redraw, so markup that depends on deploy.version follows at the
  // next update.
  const take = ({ target }: Event) => {
    deploy.version = (target as HTMLInputElement | HTMLSelectElement).value;
  };
  if (versionsLoading) return html`<p class="hint" role="status">版本加载中…</p>`;
  if (versions.length) {
    return html`
      <select id="deployVersion" aria-label="选择版本" ?disabled=${abort !== undefined} @change=${take}>
        ${versions.map(
          (row) =>
            html`<option value=${row.version} .selected=${row.version === version}>${versionText(row, deploy)}</option>`,
        )}
      </select>`;
  }
  if (isStaging) return html`<p class="hint">当前没有可部署的版本</p>`;
  const why = versionsError
    ? `版本接口不可用（${versionsError}）`
    : `该应用暂无可选版本（共 ${versionsAll.length} 个）`;
  // live compares with what the input holds now, not with the last rendered value. Typing changes
  // the field between renders, and a version set by code must still replace it.
  return html`
    <input id="deployVersion" placeholder="如 1.4.2" autocomplete="off" spellcheck="false" ?disabled=${abort !== undefined}
      .value=${live(version)} @input=${take}>
    <p class="hint">${why}，可手动填写版本。</p>`;
}

/**
 * Joins what is known of a version. A published 1.4.2 that is also the online release reads
 * "v1.4.2 · 已发布 · 线上"; a status outside the table shows as it stands, an empty one as 未知.
 */
function versionText({ version, status }: VersionRow, { release }: DeployState): string {
  const marks = [
    `v${version}`,
    VERSION_STATUS_TEXT[status] ?? (status || '未知'),
    version === release?.version && '线上',
    version === release?.trial.version && '体验版',
  ];
  // Drops the false that a failed comparison leaves behind, which would otherwise be printed.
  return marks.filter(Boolean).join(' · ');
}
