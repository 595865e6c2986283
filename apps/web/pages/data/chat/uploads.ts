import * as calls from '#contracts/uploads';
import { askGateway, gateway, path } from '../gateway.ts';

const UPLOAD_MS = 120_000;
/** The gateway gives the engine half a minute. */
const OCR_MS = 40_000;

/** Where the gateway serves a file that the user attached; `name` is the one that it was stored under. */
export function uploadUrl(name: string): string {
  return gateway() + path`/uploads/${name}`;
}

export const uploadFile = (file: { name: string; mime: string; dataBase64: string }, signal?: AbortSignal) =>
  askGateway(calls.uploadFile, {}, file, { timeoutMs: UPLOAD_MS, signal });
export const recogniseText = (relPath: string, signal?: AbortSignal) =>
  askGateway(calls.recogniseText, {}, { relPath }, { timeoutMs: OCR_MS, signal });
