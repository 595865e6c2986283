import { cleanUpArtifacts, type PreviewPage } from '#contracts/outcomes';
import * as calls from '#contracts/sessions';
import { askGateway, gateway, path } from '../gateway.ts';

/** The gateway looks at every file. */
const CLEANUP_MS = 30_000;

/** The gateway serves a file by its id alone, never by a path. */
export function artUrl(id: string, part: 'preview' | 'content'): string {
  return gateway() + path`/artifacts/${id}/` + part;
}

export type TextPage = Pick<PreviewPage, 'text' | 'offset' | 'totalLines' | 'eof'>;

/** Some lines of a text file, or what to say instead. */
export async function artifactText(
  id: string,
  lines: { offset: number; limit: number },
  signal: AbortSignal,
): Promise<TextPage | string> {
  try {
    const reply = await fetch(artUrl(id, 'preview') + path`?offset=${lines.offset}&limit=${lines.limit}`, { signal });
    const isJson = reply.headers.get('content-type')?.includes('json');
    const content = isJson ? await reply.json() : await reply.text();
    if (!reply.ok) return content.message || `预览失败（HTTP ${reply.status}）`;
    if (!isJson) return { text: content, offset: 0, totalLines: 0, eof: true };
    return { offset: 0, ...content, eof: content.eof !== false };
  } catch (fault) {
    return `预览失败：${(fault as Error).message || '网络不可达'}`;
  }
}

/** Forgets all files of a session. The files themselves stay. */
export const clearArtifacts = (id: string) => askGateway(calls.clearArtifacts, { id }, null, { timeoutMs: CLEANUP_MS });

/** Forgets the files of a session that are gone or can't be read. */
export const clearBrokenArtifacts = (sessionId: string) =>
  askGateway(cleanUpArtifacts, {}, { sessionId }, { timeoutMs: CLEANUP_MS });
