import { render } from 'lit';
import type { AskLogEntry, JobSnapshot } from '#contracts/chat';
import { askNoted, askSeen } from '../chat-state.ts';
import {
  type ArtifactInput,
  actionsRow,
  approvalsFromSteps,
  askNotice,
  elapsedText,
  eventsFromSnapshot,
  followEnd,
  type MdStream,
  mdArgs,
  mergeApprovals,
  mergeArts,
  msgHead,
  runViewHtml,
  selectionLabel,
  stepsHtml,
  streamMd,
  type TimelineEvent,
  type TimelineStep,
  timelineFromEvents,
  traceJson,
} from '../messages/index.ts';
import type { Sending } from '../records.ts';
import { offerDetails } from '../trace/run-trace.ts';

/** `live`: the page sends the turn itself. `attach`: it found the turn running, or just ended, in the gateway. */
export type RunMode = 'live' | 'attach';

const HINT_AFTER_MS = 25_000;

/**
 * The one bubble of an agent turn: what it shows while the turn runs. Times come from the events themselves, so a page
 * that was away shows the same steps as one that watched.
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
  /** What is known about a failure beside its code. */
  failureDetail = '';
  /** The user knows why nothing comes from the model. */
  hinted = false;
  private readonly events: TimelineEvent[] = [];
  private readonly detail: HTMLElement;
  private readonly text: MdStream;
  private ticker = 0;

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
    offerDetails(this.bubble, () => traceJson(this.steps()));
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
    if (event.kind === 'tool_result') mergeApprovals(this.bubble, approvalsFromSteps([event]));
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

  /** Stops what shows that the turn runs. False when the view had already ended. */
  end(): boolean {
    if (this.done) return false;
    this.done = true;
    this.stopTicker();
    this.body.classList.remove('streaming');
    return true;
  }

  /** The answer is whole: draws at once what is left of it. */
  completeAnswer(): void {
    this.text.finish();
  }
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
