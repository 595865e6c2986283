import { call } from './call.ts';
import type { AttachmentKind } from './chat.ts';

/** A file that the user attached, as the page and the agent find it again. */
export interface UploadResult {
  name: string;
  path: string;
  /** Relative to the workspace. */
  relPath: string;
  size: number;
  mime: string;
  kind: AttachmentKind;
}

/** What the operating system's own engine read in an image. */
export interface OcrResult {
  ok: boolean;
  text: string;
  chars: number;
  /** Taken from the file that an earlier recognition left beside the image. */
  cached: boolean;
  /** The rest is absent on a cached text. */
  lang?: string | null;
  error?: string | null;
  stderr?: string | null;
}

/** Puts a file into the agent's workspace. */
export const uploadFile = call<{ name: string; mime: string; dataBase64: string }, UploadResult>('POST', '/upload');

/** Reads the text in an image of the workspace; with `force`, also one that was read before. */
export const recogniseText = call<{ relPath: string; path?: string; force?: boolean }, OcrResult>('POST', '/ocr');
