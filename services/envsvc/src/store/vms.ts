import path from 'node:path';
import { DamagedDocument, describeError, documentStore, isRecord, Refusal, serial } from '#common';
import type { VmRecord } from '#contracts/environments';

interface VmDocument {
  vms: VmRecord[];
}

/** All environments, in the order in which they were made. */
export interface VmStore {
  /** As they stand now; frozen. It never waits for a change that is under way. */
  vms(): readonly VmRecord[];
  findVm(id: string): VmRecord | null;
  /**
   * Runs one change after another, from its first to its last step. The change reads what it works on after it has
   * begun, and may save several times on its way.
   */
  withVmsWrite<T>(change: () => Promise<T> | T): Promise<T>;
  /** A copy to work on. An id that nobody has is refused, in the caller's word for an environment. */
  take(id: string, word?: string): VmRecord;
  /** Puts a record in the place of the one with its id, or behind all others. Only within `withVmsWrite`. */
  save(vm: VmRecord): void;
  remove(id: string): void;
  /** Fails where the disk has no room for the records, by writing them as they stand. */
  probe(): void;
}

const ATTEMPTS = 4;

export function createVmStore(folder: string): VmStore {
  const file = path.join(folder, 'vms.json');
  const document = documentStore<VmDocument>(file, checked);

  const vms = () => patientlyRead(() => document.read().vms);
  const findVm = (id: string) => vms().find((vm) => vm.id === id) ?? null;

  function change(edit: (vms: VmRecord[]) => void): void {
    vms(); // fails in the same words as a read
    document.changeNow((found) => edit(found.vms));
  }

  return {
    vms,
    findVm,
    withVmsWrite: (work) => serial(`environments:${file}`, work),
    take(id, word = '虚机') {
      const found = findVm(id);
      if (!found) throw new Refusal('vm_not_found', `${word}不存在：${id}`);
      return structuredClone(found);
    },
    save(vm) {
      change((all) => {
        const at = all.findIndex(({ id }) => id === vm.id);
        all.splice(at < 0 ? all.length : at, 1, vm);
      });
    },
    remove: (id) =>
      change((all) => {
        const at = all.findIndex((vm) => vm.id === id);
        if (at >= 0) all.splice(at, 1);
      }),
    probe: () => document.write(document.read()),
  };
}

function checked(found: unknown = { vms: [] }): VmDocument | null {
  return isRecord(found) && Array.isArray(found.vms) ? (found as unknown as VmDocument) : null;
}

/** Somebody may be writing the file by other means. One that stays unreadable never counts as an empty one. */
function patientlyRead<T>(read: () => T): T {
  for (let attempt = 1; ; attempt++) {
    try {
      return read();
    } catch (error) {
      const fault = error instanceof DamagedDocument ? error.fault : describeError(error);
      if (attempt === ATTEMPTS) throw new Error(`vms.json 读取失败：${fault}`);
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, attempt * 5);
    }
  }
}
