/*
 * Draws the app's id and its data key, with the buttons that the key's state allows. keyState
 * turns the status into a chip, a value and a list of actions, and actionButton makes each action
 * into a button that copies, changes the view, reloads the status or opens the market. Outcomes
 * are reported through say, which stores the message on the shared config and redraws. The copy
 * button and the hint about write access are used by the neighbouring sections too.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { DataKeyStatus } from '#contracts/app-keys';
import { copyText, facts, statusTag, whileBusy } from '#kit';
import { openOutside } from '../../client/index.ts';
import { marketRoot } from '../../data/client/services.ts';
import { fmtTime } from '../formats.ts';
import { callout } from './callouts.ts';
import { type KeyAct, type KeyAction, keyDesc, keyState } from './key-state.ts';
import { refreshData } from './load.ts';
import { type Config, type PermissionRow, say } from './records.ts';

export const WRITE_HINT = '写权限需审批通过，并且仍受能力层控制闸门约束。';

/** Who the app is in the market, and which key it reads data under. Both are ids; no key is ever shown. */
export function identitySection(config: Config, status: DataKeyStatus, declared: PermissionRow[]): TemplateResult {
  const { writeBack } = config;
  const { appId } = config.app;
  const { chip, tone, value, actions } = keyState(status, config.app);
  // The value is either a key id or a placeholder such as 未取得. Only text that starts with k_ and a
  // lowercase letter or digit keeps the normal colour, so "k_7f" does and 待审批 is muted.
  const isKey = /^k_[a-z0-9]/.test(value);
  return html`<section>
    <h3>身份与凭证 <span class="hint">只读 · 可复制</span></h3>
    <div class="identity">
      <p><b>应用 ID</b> <code>appId</code> <span class="tag">唯一 · 创建后不可改</span></p>
      <p class="row"><code class="grow">${appId || '未设置'}</code> ${appId ? copyButton(config, '复制', appId) : nothing}</p>
      <p class="hint">市场里的唯一身份（全局唯一）；创建后不可改，显示名可以改；不是密钥。</p>
    </div>
    <div class="identity">
      <p><b>数据 KEY</b> <code>dataKeyId</code> ${statusTag(tone, chip)}</p>
      <p class="row">
        <code class="grow ${isKey ? '' : 'muted'}">${value}</code>
        ${actions.map((action, index) => actionButton(config, status, action, value, index === 0))}
      </p>
      <p class="hint">${keyDesc(status)}</p>
    </div>
    ${facts([
      ['环境', status.envId],
      ['有效期至', status.status === 'unknown' ? '—' : fmtTime(status.key?.expiresAt)],
      ['授权来源', sourceOf(status)],
      ['KEY 覆盖范围', coverageText(status, declared.length)],
    ])}
    ${writeBack.notice ? callout(writeBack.notice.includes('已写入') ? 'ok' : 'warn', writeBack.notice) : nothing}
    ${declared.some(({ access }) => access === 'write') ? html`<p class="hint">${WRITE_HINT}</p>` : nothing}
  </section>`;
}

export function copyButton(config: Config, label: string, text: string): TemplateResult {
  const copy = async () =>
    (await copyText(text)) ? say(config, '已复制到剪贴板。', 'ok') : say(config, '复制失败，请手动选中复制。', 'bad');
  return html`<button type="button" class="small" @click=${copy}>${label}</button>`;
}

function actionButton(
  config: Config,
  status: DataKeyStatus,
  { act, label }: KeyAction,
  value: string,
  isMain: boolean,
): TemplateResult {
  // Copying needs the displayed value and reports its own outcome, so it leaves before the table
  // below. It also ignores isMain: an approved key's copy button comes first and still isn't drawn
  // as primary.
  if (act === 'copy') return copyButton(config, label, value);
  const reason = status.request?.reason;
  // Excluding copy matches the early return above. The Record type makes the compiler ask for a
  // handler here whenever KeyAct gains a member.
  const acts: Record<Exclude<KeyAct, 'copy'>, () => unknown> = {
    // The page's address serves as the base, so a market root without a host still becomes a full
    // URL, while an absolute one stays as it is.
    market: () => openOutside(new URL(`${marketRoot(status.centerBase)}/market/console/`, location.href).href),
    retry: () => refreshData(config),
    refresh: () => refreshData(config),
    apply: () => config.go('apply'),
    pending: () => config.go('pending'),
    reason: () =>
      say(config, reason ? `驳回原因：${reason}` : '管理员没有填写驳回原因。按范围与用途补充说明后重新申请。', 'bad'),
  };
  const run = whileBusy(async () => acts[act]());
  return html`<button type="button" class="small ${isMain ? 'primary' : ''}" @click=${run}>${label}</button>`;
}

/**
 * Expired and revoked keys still count as the app's own, because the line tells where the key came
 * from and not whether it works. Pending, rejected, none and unknown all read as not bound.
 */
function sourceOf({ status }: DataKeyStatus): string {
  if (status === 'inherited') return '工程系统 KEY';
  return ['approved', 'expired', 'revoked'].includes(status) ? '应用 KEY' : '未绑定';
}

/**
 * Unknown is tested first, so no scope text is shown as coverage while the status is unconfirmed.
 * With 3 declared rows it gives 未知（声明 3 项）; in other states a key without scope text falls back to
 * the declared count.
 */
function coverageText({ status, key }: DataKeyStatus, declared: number): string {
  if (status === 'unknown') return declared ? `未知（声明 ${declared} 项）` : '未知';
  return key?.scopeText || (declared ? `未取得（声明 ${declared} 项）` : '未声明数据范围');
}
