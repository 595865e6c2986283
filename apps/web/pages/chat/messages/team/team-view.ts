/*
 * Shows the members of a turn in a layer: a list to choose from and the details of the chosen one.
 * `openTeam` copies what it is given into the module's `state` and opens a layer whose content is
 * `viewHtml`. That function reads `state` afresh at each drawing, so a choice is made by changing
 * `state.index` and then asking the layer to update. `state` and `view` are shared by the whole
 * module, which is why an open view is closed before the next one is set up.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { TeamControl } from '#contracts/chat';
import { type Layer, layer, toast } from '#kit';
import { moveChoice } from '../../controls/choice-keys.ts';
import { openFile } from '../artifacts/artifact-list.ts';
import type { Bubble } from '../bubble.ts';
import { orderMembers, safeRelPath, TEAM_STATUS_TEXT, type TeamMember, type TeamStatus } from './team-model.ts';
import { failureText, roleText, timeText } from './team-texts.ts';

export const TEAM_CANCEL_FALLBACK =
  '当前引擎（headless 一次性进程）没有单独取消子智能体的控制通道，成员详情里不提供取消按钮；要中断请用气泡上的「停止」结束整轮。';

const MARK: Record<TeamStatus, string> = { running: '◌', done: '✓', failed: '✗', cancelled: '⊘' };

/**
 * Two statuses share one label, and `approvalsHtml` picks the colour of the tag by that label.
 * Rewording it here alone would turn passed approvals into warnings.
 */
const APPROVAL_STATUS: Record<string, string> = {
  approved: '已通过',
  executed: '已通过',
  rejected: '已驳回',
  expired: '已过期',
  unknown: '状态未知',
};

/** The members as they were when the view was opened: what comes later changes the card alone. */
const state = {
  agents: [] as TeamMember[],
  index: 0,
  control: undefined as TeamControl | undefined,
  bubble: undefined as Bubble | undefined,
};

/**
 * Still holds the last layer after it has closed, so ask its `open` flag, not whether it is set.
 */
let view: Layer | undefined;

interface TeamToShow {
  agents?: unknown[];
  index?: number;
  control?: TeamControl;
  bubble?: Bubble;
}

/** Shows who worked on a turn, and one member closely. What is not given stays as it was at the last opening. */
export function openTeam({ agents, index, control, bubble }: TeamToShow = {}): boolean {
  closeTeam();
  // `orderMembers` builds new member objects, so later merges into the card do not reach this
  // list. The card sorts its rows by the same function, which makes a row's index valid here.
  if (agents) state.agents = orderMembers(agents);
  state.control = control ?? state.control;
  state.bubble = bubble ?? state.bubble;
  // Keeps the index inside the list: 7 with three members becomes 2. An empty list gives min(0,
  // -1) and then 0, where no member is found and the view shows its empty text.
  state.index = Math.max(0, Math.min(Number(index) || 0, state.agents.length - 1));
  // Read before the layer opens, since opening moves the focus.
  const opener = document.activeElement as HTMLElement | null;
  const shown = layer({
    label: '子智能体',
    class: 'work-view team-view',
    focus: state.agents.length ? '[aria-selected="true"]' : '.work-main',
    content: viewHtml,
    // `leave` is declared further down, which works because this runs at closing. Without the
    // removal, every opening would leave another listener on the document.
    onClose: () => document.removeEventListener('keydown', leave),
  });
  // Escape also ends the view while a file's preview lies above it, and the focus goes all the way back.
  const leave = ({ key, target }: KeyboardEvent) => {
    // Escape pressed inside the view's own element is passed over; this listener is for keys whose
    // target lies outside it.
    if (key !== 'Escape' || shown.element.contains(target as Node)) return;
    shown.close();
    // Waits for the next frame, so that the focus is set after the handlers of this key press have
    // run.
    requestAnimationFrame(() => opener?.focus());
  };
  document.addEventListener('keydown', leave);
  view = shown;
  return true;
}

/** False when the view was not open. */
export function closeTeam(): boolean {
  // Must be read before closing, which changes the answer.
  const wasOpen = view?.open === true;
  view?.close();
  return wasOpen;
}

/**
 * Hidden from screen readers, as the status also stands in words beside the mark.
 */
export function markHtml(status: TeamStatus): TemplateResult {
  return html`<span class="team-mark ${status}" aria-hidden="true">${MARK[status]}</span>`;
}

/**
 * Both a click and the arrow handling of `moveChoice` end here. The index is taken as given, so
 * callers must keep it within the list.
 */
function pick(index: number): void {
  state.index = index;
  view?.update();
}

function viewHtml(): TemplateResult {
  const member = state.agents[state.index];
  // The time is empty while a member runs or when nobody told it; the filter below then drops it
  // together with its separator.
  const about = member ? [TEAM_STATUS_TEXT[member.status], timeText(member)] : [];
  return html`<header class="work-head">
      <div class="grow">
        <h2 class="cut">${member?.name || '子智能体'}</h2>
        <div class="muted small">${about.filter(Boolean).join(' · ')}</div>
      </div>
      <button type="button" class="small" aria-label="关闭（Esc）" @click=${closeTeam}>关闭</button>
    </header>
    <div class="work-list" role="listbox" aria-label="本轮的子智能体" 
      @keydown=${(event: KeyboardEvent) => moveChoice(event, state.index, pick)}>
      ${state.agents.map(optionHtml)}
    </div>
    <div class="work-main" tabindex="0">${member ? memberDetailHtml(member) : '还没有可查看的子智能体。'}</div>
    <footer class="hint">
      团队卡只显示本轮派出的子智能体；任务与结果只显示裁剪后的摘要（≤512 字），不显示绝对路径。
    </footer>`;
}

function optionHtml({ name, status }: TeamMember, index: number): TemplateResult {
  // The chosen option alone is in the tab order, so Tab enters the list once and `moveChoice`
  // handles the keys within it.
  const chosen = index === state.index;
  return html`<button type="button" role="option" aria-selected=${chosen} tabindex=${chosen ? 0 : -1}
    @click=${() => pick(index)}>
    ${markHtml(status)}<span class="cut grow">${name || '子智能体'}</span>
    <span class="muted">${TEAM_STATUS_TEXT[status]}</span>
  </button>`;
}

function memberDetailHtml(member: TeamMember): TemplateResult {
  const { agentId, role, status, prompt, resultSummary, files, approvals, note } = member;
  const time = timeText(member);
  return html`<dl class="team-facts">
      <div><dt>状态</dt><dd class="team-status ${status}">${TEAM_STATUS_TEXT[status]}</dd></div>
      <div><dt>角色</dt><dd>${roleText(role)}</dd></div>
      ${time ? html`<div><dt>耗时</dt><dd>${time}</dd></div>` : nothing}
      ${agentId ? html`<div><dt>成员</dt><dd><code title="子会话 id（可追溯）">${agentId}</code></dd></div>` : nothing}
    </dl>
    ${status === 'failed' ? textHtml('失败原因', failureText(member), 'failed') : nothing}
    ${textHtml('任务（prompt 摘要）', prompt || '（没有记录任务描述）')}
    ${resultSummary ? textHtml('结果（摘要）', resultSummary) : nothing} ${files.length ? filesHtml(files) : nothing}
    ${approvals.length ? approvalsHtml(approvals) : nothing} ${note ? html`<p class="hint">${note}</p>` : nothing}
    ${cancelHtml()}`;
}

function textHtml(title: string, text: string, tone = ''): TemplateResult {
  return html`<section><h3>${title}</h3><div class="team-text ${tone}">${text}</div></section>`;
}

function filesHtml(files: string[]): TemplateResult {
  return html`<section>
    <h3>产出文件</h3>
    <div class="team-files">
      ${files.map(
        (path) => html`<button type="button" class="small" @click=${() => previewArtifact(path)}>${path}</button>`,
      )}
    </div>
    <p class="hint">点文件名走本轮成果卡的预览层；只显示工作区相对路径。</p>
  </section>`;
}

function previewArtifact(path: string): void {
  const relPath = safeRelPath(path);
  // A path that `safeRelPath` refuses ends quietly. The message appears just for a usable path
  // that `openFile` did not open.
  if (!relPath || openFile(relPath, state.bubble)) return;
  toast('这个文件没有登记成本轮成果卡（可能不是本轮新增，或类型不支持预览）。');
}

function approvalsHtml(approvals: TeamMember['approvals']): TemplateResult {
  return html`<section>
    <h3>这个成员触发的审批</h3>
    ${approvals.map(({ approvalId, title, status }) => {
      const label = APPROVAL_STATUS[status] ?? '待审批';
      return html`<p class="team-approval">
        <code>${approvalId}</code> ${title} <span class="tag ${label === '已通过' ? 'ok' : 'warn'}">${label}</span>
      </p>`;
    })}
  </section>`;
}

/** The gateway can end a whole turn, never a single member. */
function cancelHtml(): TemplateResult {
  const { control } = state;
  // `control` is undefined until the gateway has spoken, which counts as not supported. The
  // gateway's own reason goes before the fallback text.
  if (!control?.cancelSupported) return html`<p class="hint">${control?.cancelReason || TEAM_CANCEL_FALLBACK}</p>`;
  const refuse = () => toast('这个引擎版本不支持单独取消子智能体；请用气泡上的「停止」结束整轮。');
  return html`<section>
    <h3>取消</h3>
    <button type="button" class="small danger" @click=${refuse}>取消这个子智能体</button>
    <p class="hint">取消只结束这个成员，不影响其它成员与本轮结论。</p>
  </section>`;
}
