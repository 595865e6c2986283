/*
 * Runs a plan of checks one at a time as child processes and reports how it went. Each entry
 * becomes one child whose exit code, duration and signal form a result; the loop gathers these and
 * stops after the first code that isn't 0. The summary and the optional JSON line are both worked
 * out from that one list.
 */
import { spawn } from 'node:child_process';
import { codeRoot } from '#common';
import { isScript } from './selection.ts';

export interface RunResult {
  test: string;
  /** 1 when it was ended by a signal, or never started. */
  code: number;
  ms: number;
  signal: NodeJS.Signals | null;
}

/** Runs the plan in its order, up to the first check that fails. */
export async function execAll(plan: string[], { json = false } = {}): Promise<boolean> {
  console.log(`\n# 顺序执行 ${plan.length} 个脚本（任一失败立即停止）\n`);
  const results: RunResult[] = [];
  for (const [index, test] of plan.entries()) {
    console.log(`\n===== [${index + 1}/${plan.length}] ${test} =====`);
    const result = await runOne(test);
    results.push(result);
    const { code, ms, signal } = result;
    const end = `${(ms / 1000).toFixed(1)}s，exit=${code}${signal ? `，signal=${signal}` : ''}`;
    console.log(`${code ? '✗' : '✓'} ${test}（${end}）`);
    if (code) break;
  }
  const failed = results.filter(({ code }) => code);
  const passed = results.length - failed.length;
  // With a plan of three whose second check fails, this says 1 passed, 1 failed, 3 planned; the
  // third appears in neither count.
  console.log(`\n# 执行摘要：${passed} 通过 / ${failed.length} 失败 / 计划 ${plan.length} 个`);
  for (const { test, code } of failed) console.log(`  ✗ ${test} → exit=${code}`);
  const ok = failed.length === 0;
  if (json) {
    const told = results.map(({ test, code, ms }) => ({ test, code, ms }));
    const faults = failed.map(({ test, code }) => ({ test, code }));
    console.log(JSON.stringify({ ok, planned: plan.length, passed, failed: faults, results: told }));
  }
  return ok;
}

/** A folder's tests run as `npm test` runs them, with the pages built first. */
export function runOne(test: string): Promise<RunResult> {
  const args = isScript(test) ? [test] : ['scripts/test.ts', test];
  const start = performance.now();
  return new Promise((resolve) => {
    // Both events below may call this, but a promise settles once, so the first call decides the
    // result.
    const end = (code: number, signal: NodeJS.Signals | null = null) =>
      resolve({ test, code, ms: Math.round(performance.now() - start), signal });
    const child = spawn(process.execPath, args, { cwd: codeRoot, stdio: 'inherit' });
    // A program that can't be started emits `error`, possibly without `exit`; unhandled, that
    // event would throw and end the whole run.
    child.once('error', () => end(1));
    child.once('exit', (code, signal) => end(code ?? 1, signal));
  });
}
