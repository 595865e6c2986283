import { asRecord, isRecord } from '#common/text';
import { fileSize, onMessage } from '#kit';
import { modelSettings } from '../../data/client/models.ts';
import { S } from '../chat-state.ts';
import { attachVisionTag } from '../messages/index.ts';
import type { DeliveredFile } from '../records.ts';

export { attachVisionTag, OCR_TAG, VISION_TAG } from '../messages/index.ts';

// Pictures reach the model in one of two ways: it looks at them itself, or reads the text that this machine found in them.

export const VISION_HINT_HEAD = '图片已上传到工作区：';
export const VISION_HINT_TAIL = '；需要时用 read_image 查看（失败就说明当前模型不支持看图）';
export const ATTACH_TAIL = '（上面这些文件已在工作区里，需要时用工具读取；看不清的内容不要猜。）';

let reading: Promise<boolean | undefined> | undefined;
let cached: boolean | undefined;

export const normalizeVision = (value: unknown) => value === true;

/** From the gateway's whole reply, or from the settings in it. */
export function visionFromConfig(reply: unknown): boolean {
  const { data } = asRecord(reply);
  return normalizeVision((isRecord(data) ? data : asRecord(reply)).vision);
}

/** Reads the setting once. A failed read counts as off for now, and the next call asks again. */
export async function fetchVisionConfig(): Promise<boolean> {
  if (cached !== undefined) return cached;
  reading ??= modelSettings().then((reply) => (reply.ok ? visionFromConfig(reply.body) : undefined));
  const mine = reading;
  const vision = await mine;
  if (reading === mine) {
    reading = undefined;
    cached = vision;
  }
  return vision ?? false;
}

/** Forgets what was read, and whatever is being read. */
export function invalidateVisionConfig(): void {
  reading = undefined;
  cached = undefined;
}

export function setVisionOn(on: unknown): boolean {
  S.visionOn = normalizeVision(on);
  return S.visionOn;
}

/** Says beside the composer how the next pictures will reach the model. */
export async function refreshVisionBadge(): Promise<boolean> {
  const on = setVisionOn(await fetchVisionConfig());
  const badge = document.getElementById('attachCap');
  if (badge) {
    badge.hidden = false;
    badge.textContent = attachVisionTag('image');
    badge.classList.toggle('on', on);
    badge.title = on
      ? '图片按视觉输入（模型需支持看图；不支持时会明确报错，不会自动退回 OCR）'
      : '图片先走本机 OCR（视觉开关未开）';
  }
  return on;
}

export function initVision(): void {
  void refreshVisionBadge();
  onMessage('davudov:config-changed', () => {
    invalidateVisionConfig();
    void refreshVisionBadge();
  });
}

/** Tells a model that can look at pictures what was attached. */
export function visionAttachPrompt(list: Partial<DeliveredFile>[] = [], vision = true): string {
  if (list.length === 0) return '';
  const lines = list.map(({ name = '附件', kind = 'file', size, sizeLabel, path, relPath }, index) => {
    const long = sizeLabel || (size && fileSize(size));
    const head = `【附件${index + 1}】${name}（${kind}${long ? `，${long}` : ''}）`;
    if (kind !== 'image') return `${head} 路径：${path || relPath || ''}`;
    if (vision && (relPath || path)) return `${head}\n${VISION_HINT_HEAD}${relPath || path}${VISION_HINT_TAIL}`;
    return path ? `${head}\n路径：${path}` : head;
  });
  return `\n\n${lines.join('\n')}\n${ATTACH_TAIL}`;
}
