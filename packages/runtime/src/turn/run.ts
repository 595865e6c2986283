import { type ChildProcess, spawn } from 'node:child_process';
import path from 'node:path';
import { describeError, endOf, killTree } from '#common';
import { classifyError } from '#contracts/agent-failures';
import type { TurnEvent } from '#contracts/turns';
import { readWorkspaceDir } from '#profile';
import { liveTeam } from '../agent-team/live.ts';
import { buildLaunch, type Launch } from '../launch/launch.ts';
import type { TurnOptions } from './options.ts';
import { type RunOutput, readOutput } from './output.ts';
import type { Turn } from './queue.ts';

/** One run of the agent runtime for a turn. */
export interface Run {
  turn: Turn;
  options: TurnOptions;
  /** The session that the turn has by now; its id changes when the run names another one. */
  session: { id: string };
  turnStartedAt: number;
  stallSeconds: number;
  emit(event: TurnEvent): void;
}

export type RunResult = { ok: true; code: number | null; answer: string } | RunFailure;

export interface RunFailure {
  ok: false;
  error: string;
  answer: string;
  detail?: string;
  /** The end of what the run wrote on standard error. */
  errorText?: string;
  /** What the user is told of it. */
  report?: { message: string; detail?: string };
}

export async function runAgent(run: Run): Promise<RunResult> {
  const { turn, options, session, turnStartedAt, emit } = run;
  const { message, appId = '', permission, dataKey, fileAccess, jobId } = options;
  const launch = buildLaunch(message, appId, ['--json'], session.id, permission, dataKey, fileAccess, jobId, options);
  try {
    if (!launch.apiKey) return { ok: false, error: 'no_api_key', answer: '' };
    if (!launch.dsh.exists) return { ok: false, error: `dsh_not_found: ${launch.dsh.bin}`, answer: '' };
    const workspace = readWorkspaceDir();
    const sessionsRoot = path.join(launch.dshHome, 'sessions');
    const team = liveTeam({ emit, sessionId: () => session.id, turnStartedAt, sessionsRoot, workspace });
    const output = readOutput(emit, team);
    const ending = await runToEnd(launch, workspace, output, run);
    team.settleAgents(turn.stop.signal.aborted ? 'cancelled' : ending.kind === 'closed' ? undefined : 'failed');
    return resultOf(ending, output.answer(), run.stallSeconds);
  } finally {
    launch.discard();
  }
}

type Ending =
  | { kind: 'closed'; code: number | null; errorText: string }
  | { kind: 'stalled' }
  | { kind: 'not_started'; message: string };

function resultOf(ending: Ending, answer: string, stallSeconds: number): RunResult {
  if (ending.kind === 'not_started') {
    const { message } = ending;
    // the user's message travels on the command line, whose length the system limits
    const tooLong = /E2BIG|ENAMETOOLONG/.test(message);
    const detail = tooLong ? '这条消息太长：把长内容存成文件作为附件发送，或拆成几次问' : undefined;
    return { ok: false, error: `spawn_error: ${message}`, detail, answer, report: { message, detail } };
  }
  if (ending.kind === 'stalled') {
    const silence = `连续 ${Math.round(stallSeconds)} 秒`;
    const detail = `${silence}没有任何输出（可能是网络中断或模型无响应），已中止本轮`;
    return { ok: false, error: `stalled: ${silence}无输出`, answer, report: { message: 'stalled', detail } };
  }
  const { code, errorText } = ending;
  if (answer || code === 0) return { ok: true, code, answer };
  const failure = classifyError(errorText, code);
  const report = { message: failure.code, detail: failure.hint };
  return { ok: false, error: failure.code, detail: failure.hint, answer, errorText: errorText.slice(-4000), report };
}

const WATCHDOG_MS = 5000;
const ERROR_TEXT_MAX = 20_000;

/** Runs the agent runtime until it ends by itself, falls silent for too long, or is stopped. */
function runToEnd(launch: Launch, cwd: string, output: RunOutput, run: Run): Promise<Ending> {
  const { promise, resolve: end } = Promise.withResolvers<Ending>();
  let child: ChildProcess;
  try {
    child = spawnRun(launch, cwd);
  } catch (error) {
    return Promise.resolve({ kind: 'not_started', message: describeError(error) });
  }
  run.turn.running = true;
  child.on('error', (error) => end({ kind: 'not_started', message: error.message }));
  child.on('exit', () => killTree(child)); // what it left running holds the turn's keys
  const heard = listen(child, output);
  void endOf(child).then((code) => end({ kind: 'closed', code, errorText: heard.errorText }));

  let lookedAt = Date.now();
  const watchdog = setInterval(() => {
    const now = Date.now();
    // the machine slept, or its clock was put right: neither was silence of the run
    const jumped = Math.abs(now - lookedAt - WATCHDOG_MS) > WATCHDOG_MS;
    lookedAt = now;
    if (jumped) output.countAnew();
    // a person or a tool may take its time; silence counts from when it is over
    if (jumped || run.options.isWaiting?.()) heard.at = now;
    const quietSince = Math.max(heard.at, output.busyUntil(launch.toolLimits));
    if (now - quietSince < run.stallSeconds * 1000) return;
    end({ kind: 'stalled' });
    stopRun(child);
  }, WATCHDOG_MS);
  const stopped = run.turn.stop.signal;
  const stop = () => stopRun(child);
  stopped.addEventListener('abort', stop);
  return promise.finally(() => {
    run.turn.running = false;
    clearInterval(watchdog);
    stopped.removeEventListener('abort', stop);
    child.stdout?.removeAllListeners('data').resume();
  });
}

function spawnRun({ nodeBin, args, env }: Launch, cwd: string): ChildProcess {
  return spawn(nodeBin, args, {
    cwd,
    env: { ...env, PWD: cwd }, // the one place that still says by which link the user gets there
    stdio: ['ignore', 'pipe', 'pipe', ...(process.platform === 'win32' ? (['ipc'] as const) : [])],
    detached: process.platform !== 'win32', // a group of its own, so that it ends with all that it started
    windowsHide: true,
  });
}

/** Hands the run's output on, and keeps when it last gave a sign and the end of its error text. */
function listen(child: ChildProcess, output: RunOutput): { at: number; errorText: string } {
  const heard = { at: Date.now(), errorText: '' };
  child.stdout?.on('data', (chunk: Buffer) => {
    heard.at = Date.now();
    output.write(chunk);
  });
  child.stderr?.setEncoding('utf8').on('data', (text: string) => {
    heard.at = Date.now();
    heard.errorText = (heard.errorText + text).slice(-ERROR_TEXT_MAX);
  });
  return heard;
}

const STOP_GRACE_MS = 3000;

/**
 * Asks the run to end, and ends it when it doesn't. Windows has no signal that a program could answer: there it is told,
 * cuts the line once it has kept what it must, and only then ends with all that it started.
 */
function stopRun(child: ChildProcess): void {
  if (child.connected) child.once('disconnect', () => killTree(child)).send('end');
  else killTree(child, 'SIGTERM');
  setTimeout(() => killTree(child), STOP_GRACE_MS).unref();
}
