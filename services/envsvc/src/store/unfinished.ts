import path from 'node:path';
import { anyRecord, documentStore } from '#common';
import type { EnvRelease } from '#contracts/environment-releases';

export interface Unfinished {
  /** As the history gets it, as far as it has come. */
  release: EnvRelease;
  /** Where the environment returns to unless the release ends well. */
  snapshotId: string;
  /** The code that the environment had. */
  codeId?: string;
  /** Nothing ran there before. */
  wasStopped?: boolean;
}

/**
 * The releases that have begun to change their environments, by environment. A note outlives the process, and tells
 * whoever finds it that the version before has to come back, whatever runs there.
 */
export interface UnfinishedReleases {
  all(): Readonly<Record<string, Unfinished>>;
  keep(note: Unfinished): void;
  forget(vmId: string): void;
}

export function unfinishedReleases(folder: string): UnfinishedReleases {
  const file = path.join(folder, 'unfinished.json');
  const notes = documentStore<Record<string, Unfinished>>(file, anyRecord, { damaged: 'set-aside' });
  return {
    all: () => notes.read(),
    keep: (note) =>
      notes.changeNow((all) => {
        all[note.release.vmId] = note;
      }),
    forget: (vmId) =>
      notes.changeNow((all) => {
        delete all[vmId];
      }),
  };
}
