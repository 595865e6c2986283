import fs from 'node:fs';
import path from 'node:path';
import { asRecord, readJson, replaceFile } from '#common';

/** Tells the updater that a client runs, which must not be replaced meanwhile. Gives a function that takes it back. */
export function markRunning(userDataDir: string): () => void {
  const file = path.join(userDataDir, 'updates', 'running.pid');
  try {
    replaceFile(file, JSON.stringify({ pid: process.pid, at: Date.now() }));
  } catch {} // an update then waits for a start that finds nobody
  return () => {
    try {
      if (asRecord(readJson(file, {})).pid === process.pid) fs.rmSync(file);
    } catch {}
  };
}
