import { keepFileLock } from '#common';
import { fail } from '../print.ts';
import { stateFile } from '../slot/state.ts';

/** Two runs at once would overwrite each other's record, and nobody could stop what it named. */
export function claimSlot(slot: number): void {
  if (!keepFileLock(stateFile(slot))) fail(`slot ${slot} 正由另一个 start 或 stop 处理，等它结束后再试。`);
}
