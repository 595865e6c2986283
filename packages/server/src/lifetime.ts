import type { Listening } from './service.ts';

/** Ends the process in order when it is told to: stops listening, then leaves with code 0. */
export function endOnSignal(running: Listening, onSignal: (signal: string) => void | Promise<void> = () => {}): void {
  for (const signal of ['SIGINT', 'SIGTERM'] as const) {
    process.once(signal, async () => {
      await Promise.allSettled([onSignal(signal), running.stop()]);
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
