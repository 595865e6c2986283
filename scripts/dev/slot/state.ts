/*
 * Keeps, for each slot, a JSON file of the services begun there, so that a later run can find them
 * by pid, port and script.
 */
import path from 'node:path';
import { isRecord, readJson, replaceJson } from '#common';
import type { ServiceName } from './services.ts';
import { slotDir } from './slots.ts';

export interface SlotServiceRecord {
  pid: number;
  port: number;
  /** The file that was started, from the root. */
  script: string;
  log: string;
  startedAt: string;
}

export interface SlotState {
  slot: number;
  startedAt: string;
  services: Partial<Record<ServiceName, SlotServiceRecord>>;
}

export const stateFile = (slot: number) => path.join(slotDir(slot), 'state.json');

export function readState(slot: number): SlotState | null {
  // A file that names another slot doesn't count. The records inside aren't checked, so a pid read
  // from here still has to go through `alive`.
  const isState = (found: unknown) => isRecord(found) && found.slot === slot && isRecord(found.services);
  return readJson<SlotState | null>(stateFile(slot), null, isState);
}

export function writeState(slot: number, { startedAt, services }: SlotState): void {
  // The slot comes from the argument, so the file matches the slot that `readState` will ask for.
  replaceJson(stateFile(slot), { slot, startedAt, services });
}

/** The records of a slot with the names of their services. */
export function recordsOf(state: SlotState | null): [ServiceName, SlotServiceRecord][] {
  return Object.entries(state?.services ?? {}) as [ServiceName, SlotServiceRecord][];
}
