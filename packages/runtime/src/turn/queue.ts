import { once } from 'node:events';
import { setTimeout as pause } from 'node:timers/promises';
import { serial } from '#common';
import type { TurnOptions } from './options.ts';

/** One turn, from the moment it is asked for until it has its result. */
export interface Turn {
  jobId: string;
  /** Every id that its session has had: a session that no longer exists is replaced by a new one. */
  sessionIds: Set<string>;
  /** Whether it waits for another turn of its session. */
  queued: boolean;
  /** Whether an agent runtime runs for it right now; between two attempts none does. */
  running: boolean;
  /** Whether it waits for a person right now. */
  isWaiting(): boolean;
  /** Aborted when somebody stops the turn. */
  stop: AbortController;
  ended: Promise<void>;
  /** To be called once it has its result: the next turn of its session waits for this. */
  end(): void;
}

const turns = new Set<Turn>();
/** First turns of new sessions, in the order in which they were asked for. */
const newcomers = new Set<Turn>();

export function openTurn(options: Pick<TurnOptions, 'jobId' | 'sessionId' | 'isWaiting'>): Turn {
  const { jobId = '', sessionId = '', isWaiting = () => false } = options;
  const { promise: ended, resolve } = Promise.withResolvers<void>();
  const turn: Turn = {
    jobId,
    sessionIds: new Set([sessionId]),
    queued: false,
    running: false,
    isWaiting,
    stop: new AbortController(),
    ended,
    end() {
      turns.delete(turn);
      newcomers.delete(turn);
      resolve();
    },
  };
  turns.add(turn);
  return turn;
}

/**
 * Waits until no other turn of the session runs; the first turns of new sessions wait for each other too. False when
 * the turn was stopped meanwhile.
 */
export async function waitInQueue(turn: Turn, { sessionId = '', onQueued }: TurnOptions): Promise<boolean> {
  const stopped = once(turn.stop.signal, 'abort');
  turn.queued = true;
  if (!sessionId) newcomers.add(turn);
  const others = sessionId ? [...turns].filter((other) => other.sessionIds.has(sessionId)) : inTheWayOf(turn);
  if (others.some((other) => other !== turn)) onQueued?.();
  await Promise.race([sessionId ? takePlace(turn, sessionId) : takeNewPlace(turn), stopped]);
  turn.queued = false;
  return !turn.stop.signal.aborted;
}

const LOOK_AGAIN_MS = 100;

/** Settles when no newcomer before this one is at work. */
async function takeNewPlace(turn: Turn): Promise<void> {
  while (newcomers.has(turn) && inTheWayOf(turn).length) await pause(LOOK_AGAIN_MS);
}

/** Whoever waits for a person lends its place to the next. */
function inTheWayOf(turn: Turn): Turn[] {
  const all = [...newcomers];
  return all.slice(0, all.indexOf(turn)).filter((other) => other.queued || !other.isWaiting());
}

/** Settles when the turns that came before in this session have ended. Those that come later wait for this one. */
function takePlace(turn: Turn, sessionId: string): Promise<void> {
  return new Promise((resolve) => {
    void serial(`turn of ${sessionId}`, () => {
      resolve();
      return turn.ended;
    });
  });
}

/** The turn's session has this id from now on: later turns of it wait, and a stop of it reaches this turn. */
export function nameSession(turn: Turn, sessionId: string): void {
  if (turn.sessionIds.has(sessionId)) return;
  turn.sessionIds.add(sessionId);
  void takePlace(turn, sessionId);
}

/** Stops the running turns of a session, or of every session when no id is given. Gives the number of runs ended. */
export function stopAnswer(sessionId = ''): number {
  return stopAll((turn) => !turn.queued && (!sessionId || turn.sessionIds.has(sessionId)));
}

/** Stops the turn of one job, and keeps it from starting when it still waits. True when a run was ended. */
export function stopJob(jobId: string): boolean {
  return jobId !== '' && stopAll((turn) => turn.jobId === jobId) > 0;
}

function stopAll(wanted: (turn: Turn) => boolean): number {
  const stopped = [...turns].filter((turn) => wanted(turn) && !turn.stop.signal.aborted);
  const runs = stopped.filter((turn) => turn.running).length;
  for (const turn of stopped) turn.stop.abort();
  return runs;
}

// no run outlives the gateway
process.once('exit', () => stopAnswer());
