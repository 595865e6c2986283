import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import fs from 'node:fs';
import type { Readable } from 'node:stream';
import { StringDecoder } from 'node:string_decoder';
import { setTimeout as wait } from 'node:timers/promises';
import { describeError } from './text.ts';

// Windows looks for a program in the folder of whoever starts it before anywhere else. That of the agent is the
// workspace, where a script may have put a `taskkill.exe`. What is started from here inherits this.
if (process.platform === 'win32') process.env.NoDefaultCurrentDirectoryInExePath = '1';

export interface ChildOptions {
  cwd?: string;
  env?: NodeJS.ProcessEnv;
  input?: string;
  timeoutMs?: number;
  /** Bytes kept of each output stream. Of a longer one the beginning and the end stay, with a line "…" between them. */
  maxOutput?: number;
  /** Ends the child as soon as it writes more than that; the beginning stays. */
  stopAtMax?: boolean;
  signal?: AbortSignal;
  /** Belongs to the process group of this process, and ends with it. For a program that starts no others. */
  inGroup?: boolean;
}

export interface ChildResult {
  ok: boolean;
  code: number | null;
  stdout: string;
  stderr: string;
  timedOut: boolean;
  /** It was ended before its own end: its output may be cut off. */
  stopped: boolean;
  /** Why the child could not be started; empty when it ran. */
  error: string;
}

/** Runs a program without a shell and waits for its end. Never throws: what went wrong stands in the result. */
export function runChild(command: string, args: string[], options: ChildOptions = {}): Promise<ChildResult> {
  try {
    const child = spawn(command, args, {
      cwd: options.cwd,
      env: options.env,
      windowsHide: true,
      detached: process.platform !== 'win32' && !options.inGroup,
      stdio: ['pipe', 'pipe', 'pipe'],
    });
    return resultOf(child, options);
  } catch (fault) {
    // some faults are thrown where others are events: a command line that is too long, a folder that is a file
    const nothing = { code: null, stdout: '', stderr: '', timedOut: false, stopped: false };
    return Promise.resolve({ ok: false, ...nothing, error: describeError(fault) });
  }
}

function resultOf(child: ChildProcess, options: ChildOptions): Promise<ChildResult> {
  const { timeoutMs = 30_000, maxOutput = 8 << 20 } = options;
  return new Promise((resolve) => {
    let timedOut = false;
    let stopped = false;
    const stop = () => {
      stopped = true;
      killTree(child);
    };
    const timer = setTimeout(() => {
      timedOut = true;
      stop();
    }, timeoutMs);
    options.signal?.addEventListener('abort', stop, { once: true });
    if (options.signal?.aborted) stop();
    const onFull = options.stopAtMax ? stop : undefined;
    const stdout = collect(child.stdout, maxOutput, onFull);
    const stderr = collect(child.stderr, maxOutput, onFull);
    let error = '';
    let settled = false;
    const finish = (code: number | null) => {
      if (settled) return;
      settled = true;
      clearTimeout(timer);
      options.signal?.removeEventListener('abort', stop);
      resolve({ ok: code === 0 && !timedOut, code, stdout: stdout(), stderr: stderr(), timedOut, stopped, error });
    };
    child.on('error', (fault) => {
      error = fault.message;
      finish(null);
    });
    child.on('exit', () => clearTimeout(timer)); // the limit is its own, not that of what it leaves running
    void endOf(child).then(finish);
    child.stdin?.on('error', () => {}); // a child that does not read its input may close it early
    child.stdin?.end(options.input ?? '');
  });
}

/** Keeps what a stream brings until it is asked for; after that, what a program left running still writes is dropped. */
function collect(stream: Readable | null, max: number, onFull?: () => void): () => string {
  const most = onFull ? max : Math.ceil(max / 2); // of the beginning, and as much of the end
  const beginning: Buffer[] = [];
  const end: Buffer[] = [];
  let [size, endSize] = [0, 0];
  stream?.on('data', (chunk: Buffer) => {
    const room = Math.max(0, most - size);
    size += chunk.length;
    if (room) beginning.push(chunk.subarray(0, room));
    if (size > max) onFull?.();
    if (onFull || chunk.length <= room) return;
    end.push(chunk.subarray(room));
    endSize += chunk.length - room;
    while (endSize - end[0]!.length >= most) endSize -= end.shift()!.length;
  });
  return () => {
    stream?.removeAllListeners('data').resume();
    const whole = size <= max || onFull;
    if (whole) return Buffer.concat([...beginning, ...end]).toString('utf8');
    return `${Buffer.concat(beginning)}\n…\n${Buffer.concat(end).subarray(-most)}`;
  };
}

const CLOSE_GRACE_MS = 1000;

/**
 * The exit code of a child, once it has ended and its output was read. A program that it left running may hold the
 * output open for as long as it lives, so what arrives within a second of the child's own end must do.
 */
export function endOf(child: ChildProcess): Promise<number | null> {
  return new Promise((resolve) => {
    child.once('close', resolve);
    // the pause before `resolve` lets a busy process read first what has arrived
    child.once('exit', (code) => setTimeout(() => setImmediate(resolve, code), CLOSE_GRACE_MS).unref());
  });
}

/**
 * Ends a child with all that it started, also what outlived it. The child should have been started `detached` (not on
 * Windows, where what outlived a process can no longer be found by it).
 */
export function killTree(
  child: Pick<ChildProcess, 'pid' | 'exitCode' | 'signalCode' | 'kill'>,
  signal: NodeJS.Signals = 'SIGKILL',
): void {
  if (!child.pid) return;
  if (process.platform === 'win32') {
    if (child.exitCode !== null || child.signalCode !== null) return;
    spawn('taskkill', ['/pid', String(child.pid), '/T', '/F'], { windowsHide: true, stdio: 'ignore' }).on('error', () =>
      child.kill(signal),
    );
    return;
  }
  try {
    process.kill(-child.pid, signal);
  } catch {
    child.kill(signal);
  }
}

const END_LIMIT_MS = 5000;

/**
 * Lets children end in order: the end of the channel to them asks for it, also on Windows, which has no signal for that.
 * Those that take longer are killed.
 */
export async function endInOrder(children: Iterable<ChildProcess>): Promise<void> {
  const left = [...children].filter(({ exitCode, signalCode }) => exitCode === null && signalCode === null);
  const ended = Promise.all(left.map((child) => once(child, 'exit')));
  for (const child of left) if (child.connected) child.disconnect();
  await Promise.race([ended, wait(END_LIMIT_MS, undefined, { ref: false })]);
  for (const child of left) killTree(child);
}

/** Whether a process runs, whoever owns it. */
export function isAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return !isOnlyRemembered(pid);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}

/** On Linux a process that has ended keeps its number until its parent has asked how it ended. */
function isOnlyRemembered(pid: number): boolean {
  if (process.platform !== 'linux') return false;
  try {
    const stat = fs.readFileSync(`/proc/${pid}/stat`, 'latin1');
    return stat.slice(stat.lastIndexOf(')')).startsWith(') Z');
  } catch {
    return false;
  }
}

/**
 * Takes a stream apart into lines at line feeds alone (`readline` also cuts at U+2028, which JSON texts may hold).
 * Gives a function that hands over what remained without a line feed once the stream has ended.
 */
export function splitLines(onLine: (line: string) => void): { write(chunk: Uint8Array): void; end(): void } {
  const decoder = new StringDecoder('utf8');
  const pieces: string[] = [];
  const take = (text: string) => {
    const lines = text.split('\n');
    pieces.push(lines[0]!);
    for (let i = 1; i < lines.length; i++) {
      onLine(pieces.join(''));
      pieces.length = 0;
      pieces.push(lines[i]!);
    }
  };
  return {
    write: (chunk) => take(decoder.write(chunk as Buffer)),
    end() {
      take(decoder.end());
      const rest = pieces.join('');
      pieces.length = 0;
      if (rest) onLine(rest);
    },
  };
}
