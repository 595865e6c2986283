import type { ArtifactSource } from '#contracts/chat';
import { ARTIFACT_SOURCE_LABEL } from '#contracts/outcomes';

/** Names the answer that a file's record stands on, and the record. It never holds a path. */
const ARTIFACT_ID_RE = /^a_(\d{1,18})_(\d{1,4})$/;

export function parseArtifactId(id: string): { messageId: number; index: number } | null {
  const [, messageId, index] = (ARTIFACT_ID_RE.exec(id.trim()) ?? []).map(Number);
  return messageId && index ? { messageId, index } : null;
}

/** A file that shows up more than once keeps the source that says most about it. */
export const ARTIFACT_SOURCE_PRIORITY: Record<ArtifactSource, number> = {
  present: 5,
  write: 4,
  subagent: 3,
  detail: 2,
  workspace: 1,
};

/** In the user's words. A record of an earlier version may name no source, or one that is gone. */
export function sourceLabel(source: ArtifactSource): string {
  return ARTIFACT_SOURCE_LABEL[source] ?? '生成';
}
