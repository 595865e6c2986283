import { cutUnits, humanSize, recordsIn, textOf } from '#common';
import { ATTACHMENT_KINDS, type AttachmentMeta } from '#contracts/chat';

export { humanSize };

const MAX_ATTACHMENTS = 20;
const USER_TEXT_MAX = 20_000;
const TITLE_MAX = 60;

/** The lines that a page adds to a prompt for the model: files of the user's, and the text recognised in images. */
const ATTACH_RE = /【附件\d+】(.+?)（(\w+)，([^）]+)）路径：(.+)/g;
const ATTACH_HINT_RE = /（上面这些文件已在工作区里.*\n?/g;
const OCR_HEAD_RE = /(^|\n)【图片\d+ 的文字内容：/;
const OCR_HINT_RE = /（以上是用本机 OCR 从图里识别出的文字.*\n?/g;

/** The user's own words in a prompt. */
export function displayUserText(text: string): string {
  return beforeRecognised(text)
    .replace(ATTACH_RE, '')
    .replace(ATTACH_HINT_RE, '')
    .replace(OCR_HINT_RE, '')
    .replace(/[ \t]+\n/g, '\n')
    .trim();
}

/** What an image says may look like anything, an attachment too. It always stands last. */
function beforeRecognised(text: string): string {
  const at = text.search(OCR_HEAD_RE);
  return at < 0 ? text : text.slice(0, at);
}

/** The attachments that a prompt lists. */
export function extractAttachments(text: string): AttachmentMeta[] {
  const found: AttachmentMeta[] = [];
  for (const [, name = '', kind = '', sizeLabel = '', path = ''] of beforeRecognised(text).matchAll(ATTACH_RE)) {
    if (found.length === MAX_ATTACHMENTS) break;
    if (path.trim())
      found.push(attachment({ path: path.trim(), name: name.trim(), kind, sizeLabel: sizeLabel.trim() }));
  }
  return found;
}

/** The attachments that a page sent beside the prompt. */
export function normalizeAttachments(list: unknown): AttachmentMeta[] {
  const found: AttachmentMeta[] = [];
  for (const entry of recordsIn(list)) {
    if (found.length === MAX_ATTACHMENTS) break;
    const path = cutUnits(textOf(entry.path), 500);
    if (!fileName(path)) continue;
    const kind = ATTACHMENT_KINDS.find((known) => known === textOf(entry.kind)) ?? 'file';
    const sizeLabel = textOf(entry.sizeLabel) || (Number(entry.size) > 0 ? humanSize(Number(entry.size)) : '');
    found.push(attachment({ path, name: cutUnits(textOf(entry.name), 200), kind, sizeLabel }));
  }
  return found;
}

function attachment({ name, kind, sizeLabel, path }: Omit<AttachmentMeta, 'url'>): AttachmentMeta {
  const file = fileName(path);
  return { name: name || file, kind, sizeLabel, path, url: `/uploads/${encodeURIComponent(file.toWellFormed())}` };
}

function fileName(path: string): string {
  return path.split(/[/\\]/).at(-1) ?? '';
}

/** What is stored as the user's message: never the prompt, which also speaks to the model. */
export function storeUserText({ userText, message }: { userText: string; message: string }): string {
  return cutUnits(userText.trim() || displayUserText(message), USER_TEXT_MAX);
}

/** A session's title from its first message; one of files alone is named after the first file. */
export function titleForUserMessage(sent: { userText: string; attachments: unknown; message: string }): string {
  const text = storeUserText(sent);
  const [first] = normalizeAttachments(sent.attachments);
  if (text || !first) return cutUnits(text, TITLE_MAX);
  return (first.kind === 'image' ? '图片：' : '附件：') + cutUnits(first.name, 50);
}
