import type { ArtifactRecord, AttachmentKind, TraceStep, TurnRequest } from '#contracts/chat';
import type { UploadResult } from '#contracts/uploads';

// What the parts of the chat page hand to each other.

/** A file of the user's: the last part of `relPath` is the name under which the gateway serves it. */
export interface MessageAttachment {
  name: string;
  /** `image`, `video`, or anything else for a plain file. */
  kind: string;
  relPath: string;
}

/** A file in the composer's tray, or with a message that waits. It is uploaded when the message is sent. */
export interface PendingAttachment {
  file: File;
  name: string;
  size: number;
  kind: AttachmentKind;
  /** Address of an image's thumbnail while it lies in the tray. */
  preview: string;
}

/** A file of a message's once it is in the agent's workspace. The history has its size in words. */
export type DeliveredFile = Pick<UploadResult, 'name' | 'path' | 'relPath'> & {
  kind: string;
  size?: number;
  sizeLabel?: string;
};

/** One bubble of the history. Answers that followed one another in one turn make one row. */
export interface HistoryRow {
  role: 'user' | 'bot';
  text: string;
  atts: DeliveredFile[];
  arts: ArtifactRecord[];
  status: 'ok' | 'failed' | 'cancelled' | 'running';
  plan: boolean;
  error: string;
  turnIds: string[];
  trace: TraceStep[];
  source: 'schedule' | '';
  goal?: { goalId: string; round: number };
  /** When it was said; 0 when nobody wrote that down. */
  at: number;
}

/** What one turn asks for. It is settled when the message is made, whatever the page's switches say later. */
export interface SendPayload {
  /** The words shown in the bubble and stored as the user's message. */
  text: string;
  /** Only a plan is asked for. */
  plan?: boolean;
  /** The approved plan that this message carries out. */
  planContext?: string;
  quote?: string;
  /** Whose words the quote is; empty when nobody knows. */
  quoteRole?: TurnRequest['quoteRole'] | '';
  /** The message's own files, which only this page has. */
  attach?: PendingAttachment[];
  /** The same once they are in the agent's workspace, where a second try finds them. */
  uploads?: DeliveredFile[];
  /** The instruction for the model, where it differs from the shown words. */
  prompt?: string;
  goal?: { goalId: string; round?: number };
  schedule?: ScheduleSource;
}

export interface ScheduleSource {
  id: string;
  name: string;
  at: number;
  missed: boolean;
  /** The task was off, and somebody told it to run all the same. */
  byHand?: boolean;
}

/** A message, or an ended turn that is carried on from what it had produced. */
export type Sending =
  | { do: 'send'; turn: SendPayload }
  | { do: 'continue' | 'resume'; turn?: SendPayload; continueFrom: string; continuePaths: string[] };

/** One message that waits. */
export interface QueueItem extends SendPayload {
  id: string;
  /** Milliseconds since 1970. */
  at: number;
  /** How many files it had before the page was loaded again. */
  lostAttach?: number;
}

export interface SendQueue {
  /** Session id, or `new` while the gateway has not named the session. */
  sid: string;
  items: QueueItem[];
  paused: boolean;
}
