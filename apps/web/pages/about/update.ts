/*
 * Runs the update card of the about page, from checking for a version to restarting into it.
 * Everything shown comes from one `state` object: handlers and the updater's events change it and
 * call `redraw`, which renders `draw` anew. On the desktop the updater checks, downloads and
 * installs, while in a browser the gateway is asked and the user can only download by hand.
 * `wireUpdate` has to run before anything can appear, and `setInstallation` adds the running
 * version and the homepage once they are known.
 */
import { html, nothing } from 'lit';
import { describeError } from '#common/text';
import { copyText, mount } from '#kit';
import { $, desktopBridge } from '../client/index.ts';
import { updateCheck } from '../data/client/updates.ts';
import {
  latestOf,
  progressText,
  type ShownStatus,
  type StatusLine,
  statusLine,
  updateDiagnostics,
} from './update-texts.ts';

const ARMED_MS = 10_000;
const AUTO = '自动检查并下载更新';
const AUTO_TIP = '默认自动检查并后台下载更新；关闭后只保留手动检查，后台不下载';
const NO_AUTO_TIP = '自动检查并下载更新只在桌面客户端可用；Web 版请在桌面客户端更新，或从下载页手动下载';

/** The desktop client's updater; a browser has none. */
const updater = desktopBridge()?.update ?? null;

/**
 * `status` is the last thing the updater or gateway said, and `line` is what the user reads. They
 * are kept apart so that a passing message, such as one about copying, can replace the line
 * without changing which buttons are offered.
 */
const state = {
  /** The running version; empty until it is known. */
  version: '',
  homepage: '',
  status: { state: 'idle' } as ShownStatus,
  line: statusLine({}, ''),
  autoCheck: updater !== null,
  checking: false,
  /** A second click within a moment restarts the client. */
  armed: 0,
  applying: false,
};
/**
 * Does nothing until `wireUpdate` has mounted the card, so a change of state before that is kept
 * and shown with the first drawing.
 */
let redraw = () => {};

/** Shows the updater's state from now on, and lets the user act on it. */
export function wireUpdate(): void {
  redraw = mount($('update'), draw);
  $('check').addEventListener('click', checkUpdate);
  if (!updater) return;
  // Asks for the present status, as `onStatus` is there for the changes. A failure here is ignored
  // and leaves the card as it started.
  updater.status().then(renderUpdate, () => {});
  const release = updater.onStatus(renderUpdate);
  window.addEventListener('pagehide', release); // the bridge belongs to the window around this page, and outlives it
}

/** What the installation says of itself: its version, and where newer ones can be fetched by hand. */
export function setInstallation(version: string, homepage: string): void {
  Object.assign(state, { version, homepage });
  redraw();
}

function renderUpdate(status: ShownStatus | null | undefined): void {
  if (!status) return;
  state.status = status;
  // Only the desktop's updater may move the checkbox; a browser has it off and disabled. A status
  // that doesn't mention the setting leaves it alone.
  if (updater && typeof status.autoCheck === 'boolean') state.autoCheck = status.autoCheck;
  say(statusLine(status, state.version));
}

function say(line: StatusLine): void {
  state.line = line;
  redraw();
}

async function checkUpdate(): Promise<void> {
  // One check at a time: further clicks are dropped until the running one has ended.
  if (state.checking) return;
  state.checking = true;
  // Only the line changes. The former status stays until the answer comes, so an update that was
  // ready keeps its button, which `checking` disables meanwhile.
  say(statusLine({ state: 'checking' }, ''));
  try {
    renderUpdate(updater ? await updater.check({ manual: true }) : await askGateway());
  } catch (fault) {
    // Matches wordings such as `timeout`, `timed out` and `aborted`. `askGateway` throws the bare
    // word `timeout` so that its own timeouts land here too; every other fault is told as a failed
    // connection.
    const late = /time(d )?-?\s?out|abort/i.test(describeError(fault));
    const error = late
      ? { kind: 'timeout' as const, message: '连接更新服务超时' }
      : { kind: 'connect' as const, message: '无法连接更新服务' };
    renderUpdate({ state: 'failed', current: state.version, error });
  } finally {
    state.checking = false;
    // The button reads `checking`, so it has to be drawn once more after the flag is cleared.
    redraw();
  }
}

async function askGateway(): Promise<ShownStatus> {
  const { data, error, message } = await updateCheck(state.version);
  if (!data) throw new Error(error === 'timeout' ? error : message);
  const note = data.enabled ? '' : '更新检查已关闭';
  // These fields stand after the spread so that they win over what the gateway sent. `draw` shows
  // the note below the card when the state is `idle`.
  return { ...data, note, webMode: true, installOn: 'manual' };
}

async function onApplyUpdate(): Promise<void> {
  if (!updater || state.status.state !== 'ready') return;
  // The first click only arms the button and starts the timer. A second one within 10 seconds goes
  // on to install, otherwise `disarm` puts the button back.
  if (!state.armed) {
    state.armed = window.setTimeout(disarm, ARMED_MS);
    return redraw();
  }
  disarm();
  state.applying = true;
  say({ text: '正在优雅停止本地服务并安装…', tone: 'strong' });
  // A rejected call is turned into a refusal, so both kinds of failure take the same way through
  // `refused`.
  const result = await updater.apply().catch((fault) => ({ ok: false as const, reason: describeError(fault) }));
  state.applying = false;
  if (!result.ok) refused(result.reason);
}

function disarm(): void {
  clearTimeout(state.armed);
  state.armed = 0;
  redraw();
}

function refused(reason: string): void {
  // Read only now, because the updater may have sent a new status while `apply` was running.
  const { state: now, error } = state.status;
  // An update that turned out to be unusable is not ready any more, and the updater has said why.
  const useless = now === 'failed';
  // This writes a line of its own, so the reason for the refusal has to be said after it. When the
  // client is busy, that line already says so and the button is disabled by `busy`.
  if (!useless) renderUpdate({ ...state.status, state: 'ready', busy: reason === 'busy' });
  if (reason !== 'busy') say({ text: `无法立即安装：${(useless && error?.message) || reason}`, tone: 'bad' });
}

async function copyDiagnostics(): Promise<void> {
  const copied = await copyText(updateDiagnostics(state.status, state.version, updater !== null));
  // After a failed update the line stays red even when copying worked, since the failure still
  // stands.
  const tone = !copied || state.status.state === 'failed' ? 'bad' : '';
  say({ text: copied ? '诊断信息已复制' : '复制失败，请手动选择状态行文本', tone });
}

function switchAutoCheck({ target }: Event): void {
  state.autoCheck = (target as HTMLInputElement).checked;
  // The box keeps the user's choice even if this call fails, until a status brings another value.
  updater?.check({ manual: false, autoCheck: state.autoCheck, skip: true }).catch(() => {});
}

function draw() {
  const { status, line, autoCheck, homepage } = state;
  return html`
    <div class="card-actions">
      <p class="line ${line.tone}" id="status" role="status">${line.text}</p>
      ${status.state === 'ready' ? applyButton() : nothing}
      ${status.state === 'failed' ? html`<button type="button" @click=${copyDiagnostics}>复制诊断信息</button>` : nothing}
      <label class="row ${updater ? '' : 'muted'}" title=${updater ? AUTO_TIP : NO_AUTO_TIP}>
        <input type="checkbox" .checked=${autoCheck} ?disabled=${!updater} @change=${switchAutoCheck}> ${AUTO}
      </label>
    </div>
    ${status.state === 'idle' && status.note ? html`<p class="hint">${status.note}</p>` : nothing}
    ${status.state === 'downloading' ? progress() : nothing}
    ${updater ? nothing : html`<p class="hint">Web 版不自动下载，请在桌面客户端更新${homepage ? ['，或', outside(homepage, '打开下载页手动下载 ↗')] : '。'}</p>`}
    ${newVersion()}
  `;
}

/** A link that leads out of the client. */
export function outside(address: string, text: string) {
  return html`<a href=${address} target="_blank" rel="noopener noreferrer">${text}</a>`;
}

function applyButton() {
  const { status, armed, checking, applying } = state;
  const text = status.busy ? '任务运行中，下次启动安装' : armed ? '确认立即重启（10 秒内再点）' : '立即重启更新';
  // A restart is not offered while a task runs, a check is under way or an installation has begun.
  const off = Boolean(status.busy) || checking || applying;
  return html`<button type="button" class="primary" ?disabled=${off} @click=${onApplyUpdate}>${text}</button>`;
}

function progress() {
  return html`<div class="row">
    <progress class="grow" max="100" .value=${state.status.percent ?? 0} aria-label="下载进度"></progress>
    <span class="hint">${progressText(state.status)}</span>
  </div>`;
}

/** What the newest release brings, while it is on its way here. */
function newVersion() {
  const { state: now = 'idle', latest, forced } = state.status;
  // `latest` may carry no more than a version, so its notes are looked for before they are read.
  if (!['available', 'downloading', 'ready'].includes(now) || !latest || !('notes' in latest)) return nothing;
  const changes = latest.changelog.filter((item) => item.trim());
  const notes = latest.notes.trim();
  if (!notes && !changes.length) return nothing;
  return html`<div class="news">
    <h3>新版本内容 ${latestOf(state.status)}${forced ? '（必须更新）' : ''}</h3>
    ${notes ? html`<p class="body">${notes}</p>` : nothing}
    ${changes.length ? html`<ul>${changes.map((item) => html`<li>${item}</li>`)}</ul>` : nothing}
    <p class="hint">来源：发布台账 feed；安装包会先校验 size / sha256 / Ed25519 签名。</p>
  </div>`;
}
