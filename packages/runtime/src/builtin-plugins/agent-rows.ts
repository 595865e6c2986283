import path from 'node:path';
import { isRecord, readJson, replaceJson } from '#common';
import type { EngineRows } from '#contracts/abilities';

/** What the client's own release of the agent runtime has, assumed until a probe says otherwise. */
export const DEFAULT_ENGINE_ROWS: Readonly<EngineRows> = Object.freeze({ goal: true, schedule: false });

export interface ProbedEngineRows extends EngineRows {
  /** Whether a probe ran to its end. */
  checked: boolean;
  version: string;
  /** Changes with the installed agent runtime. */
  stamp: string;
  at: string;
  /** Why the probe failed, in Chinese. */
  reason: string;
}

export function capabilityPath(root: string): string {
  return path.join(root, 'var', 'dsh-capability.json');
}

/** What the last probe found. Starts no process: it is read at every turn. */
export function readEngineRows(root: string): ProbedEngineRows {
  const found = readJson<Record<string, unknown>>(capabilityPath(root), {}, isRecord);
  const text = (name: string) => String(found[name] || '');
  if (!isRecord(found.rows)) {
    return { ...DEFAULT_ENGINE_ROWS, checked: false, version: '', stamp: '', at: '', reason: '' };
  }
  return {
    goal: found.rows.goal === true,
    schedule: found.rows.schedule === true,
    checked: found.checked === true,
    version: text('version'),
    stamp: text('stamp'),
    at: text('at'),
    reason: text('reason'),
  };
}

/** Keeps the record of a probe, as the probe wrote it. */
export function writeEngineRows(root: string, record: object): string {
  const file = capabilityPath(root);
  replaceJson(file, record);
  return file;
}
