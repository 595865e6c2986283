import { flushCompileCache } from 'node:module';
import { describeError } from '#common';
import type { Listening, Place, Service } from './service.ts';

export interface RunOptions extends Place {
  /** By which the log tells its lines from others. */
  name: string;
  /** What else is to be done when the process is told to end. */
  onSignal?(signal: string): void | Promise<void>;
}

/** Runs a service for as long as its process lives. One that can't listen ends the process and says why. */
export async function runService(
  service: Pick<Service, 'listen'>,
  { name, onSignal, ...place }: RunOptions,
): Promise<Listening> {
  const running = await service.listen(place).catch((error) => {
    console.error(`[${name}] 监听失败 ${place.host}:${place.port} — ${describeError(error)}`);
    process.exit(1);
  });
  outliveFaults(name);
  endOnSignal(running, onSignal);
  flushCompileCache(); // where one is kept: a service that is killed would not save it
  return running;
}

/**
 * Ends the process in order when it is told to: stops listening, then leaves with code 0. Supervisors and terminals tell
 * all processes of a service, and the one that started it passes that on: what comes twice is meant once.
 */
function endOnSignal(running: Listening, onSignal: RunOptions['onSignal']): void {
  let isEnding = false;
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, async () => {
      if (isEnding) return;
      isEnding = true;
      await Promise.allSettled([onSignal?.(signal), running.stop()]);
      process.exit(0);
    });
  }
}

/** What one request or one task leaves uncaught must not end all others. */
export function outliveFaults(name: string): void {
  for (const event of ['uncaughtException', 'unhandledRejection']) {
    process.on(event, (fault) => console.error(`[${name}] 未处理的异常：`, fault));
  }
  // Once nobody reads the output, each line is a fault, and the line about it another one.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => {});
}
