import fs from 'node:fs';
import path from 'node:path';
import type { TestContext } from 'node:test';
import { codeRoot, readJson, runChild } from '#common';
import { startProgram } from '#tests/service';
import { portWindow, tempDir } from '#tests/support';
import { SLOTS, type SlotPorts } from './slot/slots.ts';
import type { SlotState } from './slot/state.ts';

interface TestSlots {
  /** The root of the working copy, as far as its data goes. */
  folder: string;
  ports: Record<number, SlotPorts>;
  state(slot: number): SlotState | null;
  /** Begins a command line of the orchestrator. */
  begin(...args: string[]): ReturnType<typeof startProgram>;
  /** Runs one to its end. */
  dev(...args: string[]): Promise<{ code: number | null; said: string }>;
}

const LONGEST_MS = 10 * 60_000;

/** Slots 1 and 2 on free ports, over a folder of the test's own. What was started there ends with the test. */
export async function testSlots(t: TestContext, settings: Record<string, string> = {}): Promise<TestSlots> {
  const begun: ReturnType<typeof startProgram>[] = [];
  t.after(async () => {
    for (const program of begun) await program.kill();
    for (const slot of ['1', '2']) await dev('stop', '--slot', slot);
  }); // before their folder goes
  const folder = tempDir(t);
  fs.symlinkSync(path.join(codeRoot, 'templates'), path.join(folder, 'templates'));
  const first = await portWindow(t);
  const row = (slot: number) => Object.keys(SLOTS[slot]!).map((name, i) => [name, first + 9 * (slot - 1) + i]);
  const ports: TestSlots['ports'] = { 1: Object.fromEntries(row(1)), 2: Object.fromEntries(row(2)) };
  const env: NodeJS.ProcessEnv = {
    PATH: process.env.PATH,
    HOME: folder,
    LOCALAPPDATA: path.join(folder, 'local'),
    TMPDIR: process.env.TMPDIR,
    DAVUDOV_INSTALL_DIR: folder,
    TEST_SLOTS: JSON.stringify(ports),
    ...settings,
  };
  const script = path.join(import.meta.dirname, 'dev.fixture.ts');
  async function dev(...args: string[]) {
    const options = { env, cwd: codeRoot, timeoutMs: LONGEST_MS };
    const { code, stdout, stderr } = await runChild(process.execPath, [script, ...args], options);
    return { code, said: stdout + stderr };
  }
  return {
    folder,
    ports,
    state: (slot) => readJson<SlotState | null>(path.join(folder, `var/dev/slot-${slot}/state.json`), null),
    begin(...args) {
      const program = startProgram(script, env, codeRoot, args);
      begun.push(program);
      return program;
    },
    dev,
  };
}
