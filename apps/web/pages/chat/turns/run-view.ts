import type { AskLogEntry, JobSnapshot } from '#contracts/chat';
import { sayAloud } from '#kit';
import { askNoted, askSeen } from '../chat-state.ts';
import {
  applyAgents,
  approvalsFromSteps,
  askNotice,
  type Bubble,
  change,
  changeRun,
  elapsedText,
  eventsFromSnapshot,
  followSoon,
  mergeApprovals,
  newMsg,
  selectionLabel,
  streamAnswer,
  type TimelineEvent,
  timelineFromEvents,
} from '../messages/index.ts';
import type { Sending } from '../records.ts';

/** `live`: the page sends the turn itself. `attach`: it found the turn running, or just ended, in the gateway. */
export type RunMode = 'live' | 'attach';

const HINT_AFTER_MS = 25_000;

const VIEWS = new WeakMap<Bubble, RunView>();

/** The turn that the page followed in a bubble. */
export const viewOf = (bubble: Bubble) => VIEWS.get(bubble);

/**
 * Follows one agent turn and writes what it learns into the turn's message. Times come from the events themselves, so a
 * page that was away shows the same steps as one that watched.
 */
export class RunView {
  readonly mode: RunMode;
  readonly startedAt: number;
  readonly bubble: Bubble;
  /** What the user asked for; unknown for some turns that the page found running. */
  sending: Sending | undefined;
  /** The gateway's job; empty until it is known. */
  jobId = '';
  /** The question that still waited when the page took the turn up. */
  pendingQid = '';
  /** Number of the last event applied, where a broken stream is taken up again. */
  lastSeq = 0;
  /** What is known about a failure beside its code. */
  failureDetail = '';
  /** The user knows why nothing comes from the model. */
  hinted = false;
  private readonly events: TimelineEvent[] = [];
  private ticker = 0;

  constructor(mode: RunMode, startedAt = Date.now()) {
    this.mode = mode;
    this.startedAt = startedAt;
    const text = mode === 'attach' ? '正在继续执行…' : '正在分析请求…';
    const run = { text, time: '', mark: '' as const, steps: [] };
    this.bubble = newMsg({ role: 'bot', status: 'running', at: startedAt, run });
    streamAnswer(this.bubble);
    VIEWS.set(this.bubble, this);
  }

  get done(): boolean {
    return this.bubble.status !== 'running';
  }

  elapsed(): number {
    return Math.max(0, Date.now() - this.startedAt);
  }

  setStatus(text: string): void {
    changeRun(this.bubble, { text });
  }

  startTicker(): void {
    if (this.ticker || this.done) return;
    const tick = () => {
      changeRun(this.bubble, { time: elapsedText(this.elapsed()), steps: this.steps() });
      const silent = !this.bubble.text && this.events.length === 0;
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

  addSteps(...events: TimelineEvent[]): void {
    this.events.push(...events);
    changeRun(this.bubble, { steps: this.steps() });
    if (mergeApprovals(this.bubble, approvalsFromSteps(events))) sayAloud('需要审批');
  }

  private steps() {
    return timelineFromEvents(this.events, { nowT: this.elapsed() });
  }

  get stepOpen(): boolean {
    return this.events.at(-1)?.kind === 'tool';
  }

  /** A word more changes the answer alone, so nothing else of the bubble is drawn. */
  showAnswer(text: string): void {
    this.bubble.text = text;
    this.bubble.stream?.show(text);
  }

  /** Takes up a turn from what the gateway kept of it, in place of the events up to there. */
  seed(snapshot: JobSnapshot, lastSeq: number): void {
    this.addSteps(...eventsFromSnapshot(snapshot.tools, this.lastSeq));
    if (snapshot.text) this.showAnswer(snapshot.text);
    this.lastSeq = Math.max(this.lastSeq, lastSeq);
    if (snapshot.agents.length) applyAgents(this.bubble, snapshot.agents);
    for (const ask of snapshot.asks) noteAnswer(ask);
  }

  reconnecting(attempt: number): void {
    if (this.done) return;
    changeRun(this.bubble, {
      mark: '',
      text: `连接中断，正在重连…${attempt > 1 ? `（第 ${attempt} 次）` : ''}`,
    });
  }

  /** Takes up a turn again whose connection was given up. */
  reopen(): void {
    changeRun(this.bubble, { mark: '', text: '正在继续执行…' });
    change(this.bubble, { status: 'running', meta: '', actions: [] });
  }

  /** The turn is over for the page. Its answer is whole from now on, and drawn so at once. */
  end(changes: Partial<Bubble> & Pick<Bubble, 'status'>): void {
    this.stopTicker();
    this.bubble.stream?.finish();
    change(this.bubble, changes);
    followSoon(); // what can be done about it now has come below the answer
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
