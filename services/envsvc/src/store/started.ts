import path from 'node:path';
import { anyRecord, documentStore } from '#common';

/** `unsure`: a change has begun, and until it is over nobody can tell what runs. */
type State = 'up' | 'unsure';

/**
 * The environments that this service has started and nobody has stopped since. It outlives the process, and tells the
 * next one what to start again.
 */
export interface StartedNotes {
  all(): Readonly<Record<string, State>>;
  mark(id: string, state: State): void;
  forget(id: string): void;
  /** This process ends, and takes their back ends with it. */
  doubtAll(): void;
}

export function startedNotes(folder: string): StartedNotes {
  const file = path.join(folder, 'started.json');
  const notes = documentStore<Record<string, State>>(file, anyRecord, { damaged: 'set-aside' });
  return {
    all: () => notes.read(),
    mark: (id, state) =>
      notes.changeNow((all) => {
        all[id] = state;
      }),
    forget: (id) =>
      notes.changeNow((all) => {
        delete all[id];
      }),
    doubtAll: () =>
      notes.changeNow((all) => {
        for (const id of Object.keys(all)) all[id] = 'unsure';
      }),
  };
}
