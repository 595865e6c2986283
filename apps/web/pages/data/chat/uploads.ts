import type { OcrResult, UploadResult } from '#contracts/uploads';
import type { Reply } from '#kit';
import { askGateway, gateway, path } from '../gateway.ts';

const UPLOAD_MS = 120_000;
/** The gateway gives the engine half a minute. */
const OCR_MS = 40_000;

/** Where the gateway serves a file that the user attached; `name` is the one that it was stored under. */
export function uploadUrl(name: string): string {
  return gateway() + path`/uploads/${name}`;
}

/** Puts a file into the agent's workspace. */
export function uploadFile(
  file: { name: string; mime: string; dataBase64: string },
  signal?: AbortSignal,
): Promise<Reply<UploadResult>> {
  return askGateway('/upload', { body: file, timeoutMs: UPLOAD_MS, signal });
}

/** Reads the text in an uploaded image. */
export function recogniseText(relPath: string, signal?: AbortSignal): Promise<Reply<OcrResult>> {
  return askGateway('/ocr', { body: { relPath }, timeoutMs: OCR_MS, signal });
}
