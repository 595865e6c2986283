import { S } from '../../chat-state.ts';

export const VISION_TAG = '视觉';
export const OCR_TAG = 'OCR';

/** What stands at a picture in the conversation; empty while nobody knows. */
export function attachVisionTag(kind: string): string {
  if (kind !== 'image' || S.visionOn === undefined) return '';
  return S.visionOn ? VISION_TAG : OCR_TAG;
}
