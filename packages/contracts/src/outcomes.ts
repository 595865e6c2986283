import { call } from './call.ts';
import type { ArtifactKind, ArtifactSource } from './chat.ts';

/** Where an artifact was found, in the user's words. */
export const ARTIFACT_SOURCE_LABEL: Record<ArtifactSource, string> = {
  present: '交付',
  write: '生成',
  subagent: '子智能体',
  detail: '详版',
  workspace: '工作区',
};

/** What a page learns about one artifact, read from the file as it is now. */
export interface ArtifactMeta {
  id: string;
  name: string;
  kind: ArtifactKind;
  size: number;
  sha256: string;
  source: ArtifactSource;
  sourceLabel: string;
  downloadUrl: string;
  previewUrl: string;
}

/** Some lines of a text artifact. */
export interface PreviewPage {
  text: string;
  /** First line of the page, counted from 0. */
  offset: number;
  limit: number;
  totalLines: number;
  eof: boolean;
  /** First line after the page; null at the end of the file. */
  nextOffset: number | null;
  kind: ArtifactKind;
  name: string;
  size: number;
}

/** Where an artifact lies on this machine. Only the desktop host gets to know. */
export interface LocateReply {
  code: 0;
  id: string;
  absPath: string;
  name: string;
}

/** What a clean-up of artifact records did. It deletes no files. */
export interface CleanupReport {
  /** Empty for all sessions. */
  sessionId: string;
  allSessions: boolean;
  sessions: number;
  /** Records looked at. */
  checked: number;
  removed: number;
  kept: number;
  /** Messages that lost records. */
  messages: number;
  /** Removed records by the reason why their file can't be read. */
  codes: Record<string, number>;
  removedIds: string[];
}

/** `binary` and `too_large` files are only named: their contents can't be compared. */
export type ChangeStatus = 'added' | 'modified' | 'binary' | 'too_large';

export const CHANGE_STATUS_MESSAGE: Record<ChangeStatus, string> = {
  added: '新增文件（整篇都是新增行）',
  modified: '已修改',
  binary: '二进制文件，已变化（不可对比）',
  too_large: '文件较大，只列出变化',
};

/** One file that a turn changed. */
export interface ChangeRow {
  /** `c_<turn id>_<n>` */
  changeId: string;
  relPath: string;
  kind: ArtifactKind;
  status: ChangeStatus;
  /** Lines. */
  add: number;
  del: number;
  /** Null for a file that wasn't there. */
  sizeBefore: number | null;
  sizeAfter: number | null;
}

/** The files that one turn changed. */
export interface TurnChanges {
  turnId: string;
  files: ChangeRow[];
  at?: number;
  /** Why there are none. */
  note?: string;
}

/** How one file changed. */
export interface ChangeDiff extends ChangeRow {
  /** Unified diff; empty for a file that is only named. */
  unified: string;
  before: string | null;
  after: string | null;
  /** Why the file is only named. */
  message?: string;
  /** The file is no longer there. */
  gone?: boolean;
  /** The diff was too long and has been cut. */
  truncated?: boolean;
}

/** Forgets the files of a session that are gone or can't be read; of all sessions when none is named. */
export const cleanUpArtifacts = call<{ sessionId?: string }, CleanupReport>('POST', '/artifacts/cleanup');

// The replies to the following calls are the data themselves, without a field around them.

/** Refused to whoever doesn't hold the desktop program's token. */
export const locateArtifact = call<null, LocateReply>('GET', '/artifacts/:id/locate');

export const turnChanges = call<null, TurnChanges>('GET', '/sessions/:id/turns/:turnId/changes');
export const changeDiff = call<null, ChangeDiff>('GET', '/changes/:changeId/diff');
