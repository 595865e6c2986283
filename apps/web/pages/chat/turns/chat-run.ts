import { render } from 'lit';
import type { AskLogEntry, ChatStreamEvent, JobSnapshot } from '#contracts/chat';
import {
  $,
  type ArtifactInput,
  actionsRow,
  addNotice,
  askNotice,
  elapsedText,
  eventsFromSnapshot,
  followEnd,
  friendlyError,
  type MdStream,
  mdArgs,
  mergeArts,
  msgHead,
  normalizeQuestion,
  onAskDone,
  openAskPanel,
  runViewHtml,
  scrollToEnd,
  selectionLabel,
  stepsHtml,
  stepText,
  streamMd,
  type TimelineEvent,
  type TimelineStep,
  timelineFromEvents,
} from '../messages/index.ts';
import type { Sending } from './chat-send.ts';
import { askNoted, askSeen, S } from './chat-state.ts';
import { type RunInfo, showBrokenOff, showOutcome } from './run-outcome.ts';

/** `live`: the page sends the turn itself. `attach`: it found the turn running, or just ended, in the gateway. */
type RunMode = 'live' | 'attach';

const HINT_AFTER_MS = 25_000;

/**
 * The one bubble of an agent turn. It is fed the turn's events and then finished once, by whoever sees the end first.
 * Times come from the events themselves, so a page that was away shows the same steps as one that watched.
 */
export class RunView {
  readonly mode: RunMode;
  readonly startedAt: number;
  readonly bubble = document.createElement('div');
  readonly body: HTMLElement;
  readonly meta: HTMLElement;
  readonly runLine: HTMLElement;
  /** What the user asked for; unknown for some turns that the page found running. */
  sending: Sending | undefined;
  /** The gateway's job; empty until it is known. */
  jobId = '';
  /** The question that still waited when the page took the turn up. */
  pendingQid = '';
  /** Number of the last event applied, where a broken stream is taken up again. */
  lastSeq = 0;
  answer = '';
  artifacts: ArtifactInput[] = [];
  done = false;
  private readonly events: TimelineEvent[] = [];
  private readonly detail: HTMLElement;
  private readonly text: MdStream;
  private ticker = 0;
  private hinted = false;

  constructor(mode: RunMode, startedAt = Date.now()) {
    this.mode = mode;
    this.startedAt = startedAt;
    this.bubble.className = 'msg bot';
    const status = mode === 'attach' ? '正在继续执行…' : '正在分析请求…';
    render(runViewHtml(msgHead(startedAt), actionsRow('bot', startedAt), status), this.bubble);
    const part = (name: string) => this.bubble.querySelector<HTMLElement>(`.${name}`)!;
    this.body = part('body');
    this.meta = part('meta');
    this.runLine = part('run-line');
    this.detail = part('run-detail');
    this.body.classList.add('streaming');
    this.text = streamMd(this.body, {}, followEnd);
    this.runLine.addEventListener('click', () => this.toggleSteps());
    $('msgs')?.append(this.bubble);
    scrollToEnd();
  }

  elapsed(): number {
    return Math.max(0, Date.now() - this.startedAt);
  }

  steps(): TimelineStep[] {
    return timelineFromEvents(this.events, { nowT: this.elapsed() });
  }

  setStatus(text: string): void {
    this.runLine.querySelector('.run-text')!.textContent = text;
  }

  setTime(text: string): void {
    this.runLine.querySelector('.run-time')!.textContent = text;
  }

  /** `done` and `failed` exclude each other; neither while the turn goes on. */
  setMark(mark: 'done' | 'failed' | ''): void {
    this.runLine.classList.toggle('done', mark === 'done');
    this.runLine.classList.toggle('failed', mark === 'failed');
  }

  startTicker(): void {
    if (this.ticker || this.done) return;
    const tick = () => {
      this.setTime(elapsedText(this.elapsed()));
      if (!this.detail.hidden) this.drawSteps();
      const silent = !this.answer && this.events.length === 0;
      if (this.hinted || !silent || this.elapsed() < HINT_AFTER_MS) return;
      this.hinted = true;
      this.setStatus('等待模型响应…（网络或引擎可能不可达）');
    };
    tick();
    this.ticker = window.setInterval(tick, 1000);
  }

  stopTicker(): void {
    clearInterval(this.ticker);
    this.ticker = 0;
  }

  /** Keeps an event for the timeline, whose steps are drawn only while they are shown. */
  addStep(event: TimelineEvent): void {
    this.events.push(event);
    if (event.kind === 'tool') this.runLine.classList.add('has-detail');
    if (!this.detail.hidden) this.drawSteps();
  }

  get stepOpen(): boolean {
    return this.events.at(-1)?.kind === 'tool';
  }

  private toggleSteps(): void {
    if (!this.runLine.classList.contains('has-detail')) return;
    this.detail.hidden = !this.detail.hidden;
    this.runLine.ariaExpanded = String(!this.detail.hidden);
    if (!this.detail.hidden) this.drawSteps();
  }

  private drawSteps(): void {
    render(stepsHtml(this.steps()), this.detail);
  }

  showAnswer(text: string): void {
    this.answer = text;
    this.text.show(text);
  }

  /** Adds artifacts, or draws those anew whose source or description changed. Gives how many. */
  addArtifacts(list: ArtifactInput[]): number {
    const fresh = list.filter((artifact) => {
      const known = this.artifacts.find((held) => held.id === artifact.id);
      if (!artifact.id) return false;
      if (!known) this.artifacts.push(artifact);
      else if (known.source === artifact.source && known.description === artifact.description) return false;
      else Object.assign(known, artifact);
      return true;
    });
    if (fresh.length === 0) return 0;
    mergeArts(this.bubble, fresh);
    this.text.refer(mdArgs(this.artifacts)); // the answer may already name the new file
    followEnd();
    return fresh.length;
  }

  /** The gateway's last word on the turn's files: its order and its ids are the ones that are stored. */
  setArtifacts(list: ArtifactInput[]): void {
    const final = list.filter((artifact) => artifact.id);
    if (final.length === 0) return;
    this.artifacts = final;
    mergeArts(this.bubble, final, { final: true });
    this.text.refer(mdArgs(final));
  }

  /** Takes up a turn from what the gateway kept of it, in place of the events up to there. */
  seed(snapshot: JobSnapshot, lastSeq: number): void {
    for (const event of eventsFromSnapshot(snapshot.tools, this.lastSeq)) this.addStep(event);
    if (snapshot.text) this.showAnswer(snapshot.text);
    this.lastSeq = Math.max(this.lastSeq, lastSeq);
    for (const ask of snapshot.asks) noteAnswer(ask);
  }

  reconnecting(attempt: number): void {
    if (this.done) return;
    this.setMark('');
    this.setStatus(`连接中断，正在重连…${attempt > 1 ? `（第 ${attempt} 次）` : ''}`);
  }

  /** Takes up a turn again whose connection was given up. */
  reopen(): void {
    this.done = false;
    this.body.classList.add('streaming');
    this.meta.textContent = '';
    this.setMark('');
    this.setStatus('正在继续执行…');
    this.bubble.querySelector('.turn-actions')?.remove();
  }

  /** Ends the view because the turn could not be followed any more. */
  fail(reason: string, detail = ''): void {
    if (!this.end()) return;
    showBrokenOff(this, reason);
    this.text.finish();
    console.warn(`[davudov] 接回后台任务失败：${reason}${detail ? ` — ${detail}` : ''}`);
  }

  /** Ends the view with the turn's outcome. False when it had already ended. */
  finish(ok: boolean, info: RunInfo): boolean {
    if (!this.end()) return false;
    this.addStep({ kind: 'done', t: this.elapsed(), seq: info.seq });
    showOutcome(this, ok, info);
    this.text.finish();
    return true;
  }

  private end(): boolean {
    if (this.done) return false;
    this.done = true;
    this.stopTicker();
    this.body.classList.remove('streaming');
    return true;
  }

  /** Shows one event of the turn. `replay`: it happened before the page came. */
  apply(event: ChatStreamEvent, replay = false): void {
    if (event.seq) this.lastSeq = event.seq;
    const at = { t: event.t || this.elapsed(), seq: event.seq };
    switch (event.kind) {
      case 'tool':
        this.addStep({ ...event, ...at });
        this.setStatus(`${stepText(event.name)}…`);
        break;
      case 'tool_result':
        this.addStep({ ...event, ...at });
        if (event.status === 'error') this.setStatus('有一步没成功，正在处理…');
        break;
      case 'thinking':
        if (this.answer || this.stepOpen) break;
        this.setStatus(event.text || '正在分析请求…');
        if (event.text) this.hinted = true; // the reason for the silence is known
        break;
      case 'text':
        if (this.stepOpen) this.addStep({ kind: 'text', ...at });
        this.showAnswer(this.answer + event.text);
        this.setStatus('正在整理结果…');
        break;
      case 'text_replace':
        this.showAnswer(event.text);
        if (!this.done) this.setStatus('已按模式压缩');
        break;
      case 'retry':
        this.setMark('');
        this.meta.textContent = ''; // the status line says why, and that the turn goes on
        this.setStatus(retryText(event.reason, event.waitMs));
        break;
      case 'error':
        this.setMark('failed');
        this.setTime('');
        this.meta.textContent = `✗ ${friendlyError(event.message, firstLine(event.detail))}`;
        break;
      case 'ask': {
        const question = normalizeQuestion(event.question);
        if (!question) return;
        askSeen.set(question.id, question);
        if (replay && question.id !== this.pendingQid) return;
        this.setStatus('等你回答…');
        openAskPanel(event.question, S.activeJobId);
        break;
      }
      case 'ask_done':
        onAskDone(event);
        break;
      case 'artifact':
        this.addArtifacts([event.artifact]);
        break;
      case 'detail_saved':
        this.body.after(addNotice(`完整内容已保存到工作区：${event.path}（正文是压缩版，细节请看下面的成果卡）`));
        break;
    }
  }
}

function retryText(reason: string, waitMs: number): string {
  if (reason === 'session_missing') return '会话已更新，正在继续…';
  return `${friendlyError(reason)}，${Math.round((waitMs || 3000) / 1000)} 秒后自动重试…`;
}

function firstLine(text = ''): string {
  return (
    text
      .split('\n')
      .find((line) => line.trim())
      ?.trim() ?? ''
  );
}

/** Writes down how a question ended that was settled while the page was away. */
function noteAnswer(ask: AskLogEntry): void {
  if (askNoted.has(ask.id) || !['answered', 'skipped'].includes(ask.status)) return;
  const selected = ask.selected.map((number) => number - 1);
  const label = selectionLabel(askSeen.get(ask.id) ?? ask, { selected, text: ask.text });
  if (ask.status === 'skipped') askNotice('已跳过这个问题，任务继续。');
  else if (label) askNotice(`你的选择：${label}`);
  askNoted.add(ask.id);
}
