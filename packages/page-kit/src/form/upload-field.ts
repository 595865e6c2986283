import { html, nothing, type TemplateResult } from 'lit';
import { fileSize } from '../formats.ts';
import { mount } from '../mount.ts';
import type { Reply } from '../request.ts';
import type { Control } from './fields.ts';
import { type SendFileOptions, sendFile } from './send-file.ts';

export interface UploadOptions {
  /** The endings that are taken, such as `.vapp,.zip`; any when not given. */
  accept?: string;
  /** Said of a file with another ending. */
  wrongFile?: string;
  hint?: string;
  onChange?: (file: File | null) => void;
}

export interface UploadField extends Control<File | null> {
  /** Sends the chosen file as it is. Its way shows in the field, where the user can also stop it. */
  send(url: string, options?: Pick<SendFileOptions, 'method' | 'headers'>): Promise<Reply<unknown>>;
  /** Says what is being done with the file, such as working out its digest. */
  say(text: string): void;
}

/**
 * A place for one file, chosen or dropped.
 *
 *     const installer = uploadField({ accept: '.exe' });
 *     form({
 *       fields: [{ name: 'file', label: '安装包', control: installer, required: '先选安装包' }],
 *       submit: '上传',
 *       send: () => installer.send(`/releases/${version}`, { headers }),
 *     });
 */
export function uploadField({ accept = '', wrongFile, hint, onChange }: UploadOptions = {}): UploadField {
  const element = document.createElement('div');
  element.className = 'upload';
  let file: File | null = null;
  let fault = '';
  let text = '';
  let sent: number | null = null;
  let stop = () => {};

  const take = (chosen: File | null | undefined) => {
    if (!chosen || sent !== null) return;
    const known = !accept || accept.split(',').some((ending) => chosen.name.toLowerCase().endsWith(ending.trim()));
    fault = known ? '' : (wrongFile ?? `只接受 ${accept.replaceAll(',', '、')} 文件`);
    put(known ? chosen : null);
  };
  const put = (value: File | null) => {
    file = value;
    text = '';
    onChange?.(file);
    redraw();
  };

  const choosing = () => html`
    <label class="drop">
      <input type="file" accept=${accept} @change=${({ target }: Event) => {
        const input = target as HTMLInputElement;
        take(input.files?.[0]);
        input.value = ''; // the same file, changed meanwhile, can be chosen again
      }}>
      <span><b>选择文件</b> 或拖到这里</span>
      ${fault || hint ? html`<span class=${fault ? 'fault' : 'hint'} role=${fault ? 'alert' : 'note'}>${fault || hint}</span>` : nothing}
    </label>`;
  const chosen = ({ name, size }: File) => html`
    <div class="file">
      <span class="cut" title=${name}>${name}</span>
      <span class="hint">${sent === null ? text || fileSize(size) : progressText(sent, size)}</span>
      ${
        sent === null
          ? html`<button type="button" class="small quiet" @click=${() => put(null)}>移除</button>`
          : html`<button type="button" class="small" @click=${() => stop()}>取消上传</button>
            <progress max=${size} value=${sent} aria-label="上传进度"></progress>`
      }
    </div>`;
  const redraw = mount(element, (): TemplateResult => (file ? chosen(file) : choosing()));

  element.addEventListener('dragover', (event) => {
    event.preventDefault();
    element.classList.add('over');
  });
  element.addEventListener('dragleave', () => element.classList.remove('over'));
  element.addEventListener('drop', (event) => {
    event.preventDefault();
    element.classList.remove('over');
    take(event.dataTransfer?.files[0]);
  });
  keepPageFromFiles();

  return {
    element,
    get value() {
      return file;
    },
    clear: () => put(null),
    say(words) {
      text = words;
      redraw();
    },
    async send(url, options) {
      const stopped = new AbortController();
      stop = () => stopped.abort();
      const onProgress = (bytes: number) => {
        sent = bytes;
        redraw();
      };
      onProgress(0);
      addEventListener('beforeunload', ask);
      try {
        return await sendFile(url, file!, { ...options, signal: stopped.signal, onProgress });
      } finally {
        removeEventListener('beforeunload', ask);
        sent = null;
        redraw();
      }
    },
  };
}

function progressText(sent: number, size: number): string {
  if (sent >= size) return '已传完，等待服务确认…';
  return `${Math.floor((sent / size) * 100)}% · ${fileSize(sent)} / ${fileSize(size)}`;
}

/** Whoever leaves the page now loses the upload. */
function ask(event: Event): void {
  event.preventDefault();
}

let kept = false;

/** A file that is dropped a little beside the field would open in place of the page. */
function keepPageFromFiles(): void {
  if (kept) return;
  kept = true;
  for (const name of ['dragover', 'drop']) addEventListener(name, (event) => event.preventDefault());
}
