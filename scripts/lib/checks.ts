import { describeError } from '#common';

/** How a run marks its lines, and what stands before the detail of a failed check. */
export interface Marks {
  passed: string;
  failed: string;
  detail: string;
}

export interface Results {
  passed: number;
  /** The failed checks, in their order. */
  failed: { name: string; detail: string }[];
}

const USUAL: Marks = { passed: '✅', failed: '❌', detail: ' — ' };

/** Prints each check as it is decided, and keeps the count. */
export function checkList(marks = USUAL) {
  const results: Results = { passed: 0, failed: [] };
  function check(name: string, passed: unknown, detail = ''): void {
    if (passed) {
      results.passed++;
      console.log(`  ${marks.passed} ${name}`);
    } else {
      results.failed.push({ name, detail });
      console.log(`  ${marks.failed} ${name}${detail && marks.detail + detail}`);
    }
  }
  return { check, results };
}

/** Ends the program with 0 only when the run says that all is well. A run that breaks off says why. */
export async function endWith(run: Promise<boolean>, whenBroken: { says: string; code: number }): Promise<void> {
  // Not by `process.exit`: on Windows it can fail while connections are still closing.
  try {
    process.exitCode = (await run) ? 0 : 1;
  } catch (error) {
    console.error(`${whenBroken.says}${describeError(error)}`);
    process.exitCode = whenBroken.code;
  }
}
