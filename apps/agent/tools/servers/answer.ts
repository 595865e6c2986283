/*
 * Turns what a tool server returns into one text for the model. Text is passed on, encoded bytes
 * are written into the workspace and replaced by a note of their path, and a bare uri becomes a
 * link line. A file that can't be stored gives a note with the reason instead of an error, so the
 * other parts still arrive.
 */
import fs from 'node:fs';
import path from 'node:path';
import { sha256 } from '#common/secrets';
import { asRecord, describeError, recordsIn, textOf } from '#common/text';
import { locate, type Workspace } from '../tool.ts';

/** The model takes text alone, so pictures and the like become files, which the user sees under the answer. */
export function textOfAnswer({ content, structuredContent }: Record<string, unknown>, workspace: Workspace): string {
  const parts = recordsIn(content).map((part) => textOfPart(part, workspace));
  return parts.length || !structuredContent ? parts.join('\n') : JSON.stringify(structuredContent);
}

function textOfPart(part: Record<string, unknown>, workspace: Workspace): string {
  // Members of an embedded resource win over those of the part around it, so both shapes are read
  // alike below.
  const { text, uri, data, blob, mimeType } = { ...part, ...asRecord(part.resource) };
  if (typeof text === 'string') return uri ? `[${uri}]\n${text}` : text;
  const bytes = data ?? blob;
  if (typeof bytes === 'string') return keep(bytes, textOf(mimeType), textOf(uri), workspace);
  if (!uri) return `[${part.type}]`;
  return ['链接：', part.title ?? part.name, uri, part.description].filter(Boolean).join(' ');
}

function keep(base64: string, mimeType: string, uri: string, workspace: Workspace): string {
  // Named by a hash of its content, so the same file with the same ending lands in the same place
  // again.
  const name = `tool-files/${sha256(base64).slice(0, 12)}${endingOf(mimeType, uri)}`;
  try {
    const file = locate({ ...workspace, free: false }, name);
    fs.mkdirSync(path.dirname(file), { recursive: true });
    fs.writeFileSync(file, Buffer.from(base64, 'base64'));
    return `[文件已存到工作区：${name}]`;
  } catch (error) {
    return `[收到一个文件（${mimeType}），但没能存到工作区：${describeError(error)}]`;
  }
}

/** Kinds of files whose usual ending differs from the name of their type. */
const ENDINGS: Record<string, string> = { plain: 'txt', markdown: 'md' };

function endingOf(mimeType: string, uri: string): string {
  const named = path.extname(URL.parse(uri)?.pathname ?? '');
  if (/^\.\w+$/.test(named)) return named;
  // `audio/x-wav` gives `wav`, and `text/plain` gives `plain`, which becomes `.txt`.
  const type = /^\w+\/(?:x-)?(\w+)/.exec(mimeType)?.[1] ?? 'bin';
  return `.${ENDINGS[type] ?? type}`;
}
