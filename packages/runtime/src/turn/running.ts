import { serial } from '#common';
import type { TurnOptions } from './options.ts';

/** One turn, from the moment it is asked for until it has its result. */
export interface RunningTurn {
  jobId: string;
  /** Every id that its session has had: a session that no longer exists is replaced by a new one. */
  sessionIds: Set<string>;
  started: boolean;
  /** Aborted when somebody stops the turn. */
  stop: AbortController;
  /** Whether an agent runtime runs for it right now; between two attempts none does. */
  running: boolean;
  ended: Promise<void>;
}

const turns = new Set<RunningTurn>();

/** Starts the turn when no other one of its session runs. The first turns of new sessions wait for each other too. */
export async function inTurn<T>(
  { jobId = '', sessionId = '', onQueued }: Pick<TurnOptions, 'jobId' | 'sessionId' | 'onQueued'>,
  whenStopped: T,
  run: (turn: RunningTurn) => Promise<T>,
): Promise<T> {
  const { promise: ended, resolve: end } = Promise.withResolvers<void>();
  const stop = new AbortController();
  const turn: RunningTurn = { jobId, sessionIds: new Set([sessionId]), started: false, stop, running: false, ended };
  if ([...turns].some((other) => other.sessionIds.has(sessionId))) onQueued?.();
  turns.add(turn);
  const stopped = new Promise<T>((resolve) => {
    stop.signal.addEventListener('abort', () => !turn.started && resolve(whenStopped));
  });
  const result = serial(queueKey(sessionId), async () => {
    if (stop.signal.aborted) return whenStopped;
    turn.started = true;
    return run(turn);
  });
  try {
    return await Promise.race([result, stopped]);
  } finally {
    turns.delete(turn);
    end();
  }
}

function queueKey(sessionId: string): string {
  return `turn of ${sessionId || 'new'}`;
}

/** The turn's session has this id from now on: later turns of it wait, and a stop of it reaches this turn. */
export function nameSession(turn: RunningTurn, sessionId: string): void {
  if (turn.sessionIds.has(sessionId)) return;
  turn.sessionIds.add(sessionId);
  void serial(queueKey(sessionId), () => turn.ended);
}

/** Stops the running turns of a session, or of every session when no id is given. Gives the number of runs ended. */
export function stopAnswer(sessionId = ''): number {
  return stopAll((turn) => turn.started && (!sessionId || turn.sessionIds.has(sessionId)));
}

/** Stops the turn of one job, and keeps it from starting when it still waits. True when a run was ended. */
export function stopJob(jobId: string): boolean {
  return jobId !== '' && stopAll((turn) => turn.jobId === jobId) > 0;
}

function stopAll(wanted: (turn: RunningTurn) => boolean): number {
  let ended = 0;
  for (const turn of [...turns].filter(wanted)) {
    if (turn.stop.signal.aborted) continue;
    if (turn.running) ended++;
    turn.stop.abort();
  }
  return ended;
}

// no run outlives the gateway
process.once('exit', () => stopAnswer());
