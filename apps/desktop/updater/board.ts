import { describeError, isRecord, textOf } from '#common';
import type { LatestRelease, UpdateErrorKind, UpdateState, UpdateStatus } from '#contracts/updates';
import { readDocument, type UpdateFiles, writeDocument } from './files.ts';

/** What the updater knows, in one place: every change of state is written down and told to the pages. */
export interface Board {
  readonly status: Readonly<UpdateStatus>;
  snapshot(): UpdateStatus;
  change(state: UpdateState, fields?: Partial<UpdateStatus>): void;
  /** Too frequent to be written down. */
  progress(fields: Pick<UpdateStatus, 'received' | 'total' | 'percent'>): void;
  /** Changes without telling anybody; `keep` writes it down. */
  set(fields: Partial<UpdateStatus>): void;
  keep(): void;
}

export function createBoard(
  initial: UpdateStatus,
  files: UpdateFiles,
  { emit, log }: { emit(status: UpdateStatus): void; log(text: string): void },
): Board {
  let status = initial;
  const board: Board = {
    get status() {
      return status;
    },
    snapshot: () => ({ ...status }),
    set(fields) {
      status = { ...status, ...fields };
    },
    keep() {
      try {
        for (const file of [files.status, files.state]) writeDocument(file, status);
      } catch (fault) {
        log(`写状态失败：${describeError(fault)}`);
      }
    },
    change(state, fields) {
      board.set({ ...fields, state });
      board.keep();
      emit(board.snapshot());
    },
    progress(fields) {
      board.set(fields);
      emit(board.snapshot());
    },
  };
  return board;
}

const STATES: UpdateState[] = [
  'idle',
  'checking',
  'available',
  'downloading',
  'ready',
  'applying',
  'failed',
  'up_to_date',
  'ahead',
];

const KEPT = [
  'forced',
  'manualOnly',
  'percent',
  'received',
  'total',
  'checkedAt',
  'downloadedAt',
  'blockedVersion',
  'note',
] as const;

/** What an earlier run left in `status.json` and still holds. */
export function restoredStatus(file: string, initial: UpdateStatus): Partial<UpdateStatus> {
  const found = readDocument(file);
  const state = STATES.find((name) => name === found?.state);
  if (!found || !state) return {};
  const { latest, error } = found;
  return {
    ...Object.fromEntries(KEPT.filter((name) => typeof found[name] === typeof initial[name]).map((n) => [n, found[n]])),
    state: state === 'applying' || state === 'checking' ? 'idle' : state, // whoever did that is gone
    latest: isRecord(latest) && textOf(latest.version) ? (latest as unknown as LatestRelease) : null,
    error: isRecord(error) ? { ...error, kind: error.kind as UpdateErrorKind, message: textOf(error.message) } : null,
  };
}
