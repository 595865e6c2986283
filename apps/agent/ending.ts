import { isAlive } from '#common/processes';

const LOOK_EVERY_MS = 1000;
const duties = new Set<() => void>();

/**
 * Has something done at once when this process ends, whether by itself, by a signal or for want of its starter. Gives
 * a way to call it off.
 */
export function beforeEnd(duty: () => void): () => void {
  duties.add(duty);
  return () => void duties.delete(duty);
}

/** Whoever started this process is the only one who can stop it. So it ends when they are gone. */
export function watchOverEnd(): void {
  process.once('exit', fulfil);
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) {
    process.once(signal, () => {
      fulfil();
      process.kill(process.pid, signal);
    });
  }
  process.once('message', () => {
    fulfil(); // the starter waits for this, and then ends the process with all that it started
    process.disconnect?.();
  });
  const starter = process.ppid;
  const look = () => {
    // a process whose starter died gets another one, though not on Windows
    if (process.ppid !== starter || !isAlive(starter)) endAll();
  };
  setInterval(look, LOOK_EVERY_MS).unref();
  process.stdout.on('error', endAll); // nobody listens any more
}

/** Nobody else is left to end what this process started, nor what that started. */
function endAll(): void {
  fulfil();
  try {
    process.kill(-process.pid, 'SIGKILL');
  } catch {
    process.exit(1); // it has no process group of its own
  }
}

function fulfil(): void {
  for (const duty of duties) {
    duties.delete(duty);
    try {
      duty();
    } catch {
      // the others are due all the same
    }
  }
}
