import path from 'node:path';
import { installPath, installRoot } from '#common';
import { fail } from '../print.ts';

export interface SlotPorts {
  mock: number;
  web: number;
  data: number;
  sim: number;
  bff: number;
  relay: number;
  market: number;
  release: number;
  envsvc: number;
}

/** Slot 0 has the usual ports, which an installed client holds. */
export const SLOTS: Record<number, SlotPorts> = {
  0: row(18_080, 18_090, 18_100, 18_200, 18_300, 18_340, 8091, 8093, 8095),
  1: row(18_400, 18_410, 18_420, 18_430, 18_440, 18_450, 8111, 8113, 8115),
  2: row(18_500, 18_510, 18_520, 18_530, 18_540, 18_550, 8131, 8133, 8135),
  3: row(18_600, 18_610, 18_620, 18_630, 18_640, 18_650, 8151, 8153, 8155),
};

export const DEFAULT_SLOT = 1;

function row(...ports: [number, number, number, number, number, number, number, number, number]): SlotPorts {
  const [mock, web, data, sim, bff, relay, market, release, envsvc] = ports;
  return { mock, web, data, sim, bff, relay, market, release, envsvc };
}

export function parseSlot(given?: string | number | true): number {
  if (given === undefined) return DEFAULT_SLOT;
  // An empty text and a lone switch are numbers to JavaScript, and would name slots that nobody asked for.
  const slot = given === true || given === '' ? Number.NaN : Number(given);
  if (!Number.isInteger(slot) || !SLOTS[slot]) {
    fail(`槽位必须是 0–3（收到 ${given}）。slot 0 预留给已安装客户端，开发默认用 1。`);
  }
  return slot;
}

/** Everything that a slot keeps. */
export function slotDir(slot: number): string {
  return installPath('var', 'dev', `slot-${slot}`);
}

/** How a path is shown and recorded. */
export function fromRoot(file: string): string {
  return path.relative(installRoot(), file).replaceAll(path.sep, '/');
}
