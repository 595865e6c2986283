/** How a developer calls the orchestrator. */
export const DEV = 'npm run dev --';

/** What a command can't do, in words for whoever called it. */
export class DevFailure extends Error {}

export function fail(message: string): never {
  throw new DevFailure(message);
}

export type Level = 'ok' | 'warn' | 'fail' | '--';

export function print(text = ''): void {
  console.log(text);
}

export function printLine(level: Level, text: string): void {
  console.log(`  ${`[${level}]`.padEnd(7)}${text}`);
}
