/*
 * Runs one scripted call and turns its result into printed lines and counts. The scenario supplies
 * the call and a `show` for its success, while failures are reported here in one form.
 */
import type { Connector } from '../../connector.ts';
import type { AttemptRecord, InvokeFailure, InvokeSuccess } from '../../invoke.ts';
import { attemptChain } from '../attempts.ts';
import { heading, labelled } from '../lines.ts';

export const WIDTH = 76;
export const line = labelled(14);

export interface Tally {
  successes: number;
  failures: number;
  /** Attempts that failed before another endpoint answered. */
  failovers: number;
}

export interface Scenario {
  title: string;
  capabilityId: string;
  args: Record<string, unknown>;
  show(result: InvokeSuccess): void;
  /** On failure the attempts are listed too. */
  tellAttempts?: boolean;
}

export async function runScenario(connector: Connector, scenario: Scenario, tally: Tally): Promise<void> {
  const { title, capabilityId, args, show, tellAttempts } = scenario;
  heading(title, WIDTH);
  const result = await connector.invoke(capabilityId, args);
  if (result.ok) {
    tally.successes++;
    // This counts failed attempts and not calls: two failed attempts followed by a success add 2
    // here and 1 to `successes`. A call that fails altogether adds 1 to `failures` and nothing
    // here.
    tally.failovers += result.attempts.filter(({ outcome }) => outcome === 'fail').length;
    show(result);
  } else {
    tally.failures++;
    line('调用失败', faultText(result));
    if (tellAttempts) line('尝试记录', chain(result.attempts));
  }
  console.log();
}

export function faultText({ error }: InvokeFailure): string {
  return `${error.code}：${error.message}`;
}

export function chain(attempts: AttemptRecord[]): string {
  return attemptChain(attempts, { numbered: 6, reasons: false });
}
