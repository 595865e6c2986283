import { describeError } from '#common';
import type { ReleaseStep, ReleaseStepName } from '#contracts/environment-releases';

/** The steps of one release as they are taken. */
export interface StepLog {
  steps: ReleaseStep[];
  /** Takes a step and gives what it produced, or null when it failed. */
  take<T extends object>(name: ReleaseStepName, act: () => Promise<T> | T): Promise<T | null>;
  failedAt(): ReleaseStepName | null;
}

/** `steps`: those that were taken before. */
export function stepLog(steps: ReleaseStep[] = []): StepLog {
  return {
    steps,
    async take(name, act) {
      const start = performance.now();
      const ms = () => Math.round(performance.now() - start);
      try {
        const detail = await act();
        steps.push({ name, ok: true, ms: ms(), detail });
        return detail;
      } catch (error) {
        const { code } = error as { code?: unknown };
        steps.push({ name, ok: false, ms: ms(), error: describeError(error), ...(code ? { code: String(code) } : {}) });
        return null;
      }
    },
    failedAt: () => steps.find(({ ok }) => !ok)?.name ?? null,
  };
}
