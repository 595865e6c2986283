import { html, render } from 'lit';
import { cutUnits, describeError } from '#common/text';
import type { UploadResult } from '#contracts/uploads';
import { failureText } from '#kit';
import { recogniseText, uploadFile } from '../../data/chat/uploads.ts';
import { S } from '../chat-state.ts';
import { $, addMsg, fileToB64, fmtSize } from '../messages/index.ts';
import type { DeliveredFile, PendingAttachment } from '../records.ts';
import { ATTACH_TAIL } from './chat-vision.ts';

const FILE_MAX_BYTES = 25 * 1024 ** 2;
const OCR_MAX = 4000;
const OCR_TAIL = '（以上是用本机 OCR 从图里识别出的文字，可能有识别误差；看不清的不要猜。）';
const GLYPHS: Partial<Record<PendingAttachment['kind'], string>> = { video: '🎬', audio: '🎵' };

/** Puts files into the tray of the next message. They leave this page when it is sent. */
export function addFiles(files: Iterable<File | null | undefined>): void {
  for (const file of files) {
    if (!file) continue;
    const name = file.name || 'clip';
    if (file.size > FILE_MAX_BYTES) {
      addMsg('bot', `「${name}」超过 25MB，先不附加。`, '附件');
      continue;
    }
    const kind = kindOf(file.type);
    const preview = kind === 'image' ? URL.createObjectURL(file) : '';
    S.pendingAttach.push({ file, name, size: file.size, kind, preview });
  }
  renderAttach();
}

function kindOf(mime: string): PendingAttachment['kind'] {
  const family = /^(image|video|audio)\//.exec(mime)?.[1] as 'image' | 'video' | 'audio' | undefined;
  return family ?? (/text|json|csv/.test(mime) ? 'text' : 'file');
}

/** Takes all files out of the tray, for the message that they go with. */
export function takeFiles(): PendingAttachment[] {
  const files = S.pendingAttach;
  S.pendingAttach = [];
  renderAttach();
  for (const { preview } of files) URL.revokeObjectURL(preview);
  return files;
}

export function renderAttach(): void {
  const tray = $('attachTray');
  if (!tray) return;
  tray.hidden = S.pendingAttach.length === 0;
  render(S.pendingAttach.map(chip), tray);
}

function chip(entry: PendingAttachment): unknown {
  const { name, size, kind, preview } = entry;
  return html`<li class="attach-chip">
    ${preview ? html`<img alt="" src=${preview} />` : html`<span aria-hidden="true">${GLYPHS[kind] ?? '📄'}</span>`}
    <span class="attach-name cut" title=${name}>${name}</span>
    <span class="attach-size">${fmtSize(size)}</span>
    <button type="button" class="quiet icon small" title="移除" aria-label="移除附件" @click=${() => remove(entry)}>×</button>
  </li>`;
}

function remove(entry: PendingAttachment): void {
  URL.revokeObjectURL(entry.preview);
  S.pendingAttach = S.pendingAttach.filter((other) => other !== entry);
  renderAttach();
  $('input')?.focus(); // the pressed button has gone
}

/** Stores a message's files in the agent's workspace, in their order. One that fails is reported and left out. */
export async function uploadAttachments(files: PendingAttachment[], signal?: AbortSignal): Promise<UploadResult[]> {
  const stored: UploadResult[] = [];
  for (const { file, name } of files) {
    if (signal?.aborted) break;
    try {
      const reply = await uploadFile({ name, mime: file.type, dataBase64: await fileToB64(file) }, signal);
      if (reply.ok && reply.data) stored.push(reply.data);
      else if (reply.error !== 'aborted') reportFailure(name, failureText(reply));
    } catch (fault) {
      reportFailure(name, describeError(fault));
    }
  }
  return stored;
}

function reportFailure(name: string, reason: string): void {
  addMsg('bot', `「${name}」上传失败：${reason}`, '附件');
}

export interface OcrText {
  name: string;
  text: string;
}

/** The text in the images among the uploads. One without any, or that cannot be read, has no entry. */
export async function ocrImages(list: DeliveredFile[], signal?: AbortSignal): Promise<OcrText[]> {
  const found: OcrText[] = [];
  for (const { name, kind, relPath } of list) {
    if (kind !== 'image' || signal?.aborted) continue;
    const text = (await recogniseText(relPath, signal)).data?.text?.trim();
    if (text) found.push({ name, text: cutUnits(text, OCR_MAX) });
  }
  return found;
}

/** Tells the model what was attached. */
export function attachPrompt(list: DeliveredFile[]): string {
  if (list.length === 0) return '';
  const lines = list.map(
    ({ name, kind, size = 0, sizeLabel = fmtSize(size), path }, index) =>
      `【附件${index + 1}】${name}（${kind}，${sizeLabel}）路径：${path}`,
  );
  return `\n\n${lines.join('\n')}\n${ATTACH_TAIL}`;
}

/** Tells the model what its images say. */
export function ocrPrompt(list: OcrText[]): string {
  if (list.length === 0) return '';
  const texts = list.map(({ name, text }, index) => `【图片${index + 1} 的文字内容：${name}】\n${text}`);
  return `\n\n${texts.join('\n\n')}\n${OCR_TAIL}`;
}
