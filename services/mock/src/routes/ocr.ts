import fs from 'node:fs';
import { type RouteContext, type RouteSpec, textOf } from '#common';
import { sendJson, sendOk } from '../http.ts';
import { recogniseImage, recognitionScript } from '../uploads/recognise.ts';

export const routes: RouteSpec[] = [
  { method: 'POST', path: '/ocr', raw: true, handle: recognise },
  { method: 'GET', path: '/ocr/info', raw: true, public: true, handle: ({ res }) => sendOk(res, info()) },
];

async function recognise({ res, body }: RouteContext): Promise<void> {
  const image = { path: textOf(body?.path), relPath: textOf(body?.relPath) };
  const found = await recogniseImage(image, { force: Boolean(body?.force) });
  if (found.ok) return sendOk(res, found.data);
  const status = found.error === 'file_not_found' ? 404 : 400;
  sendJson(res, status, { code: 4000 + status, message: found.error });
}

function info() {
  const script = recognitionScript();
  return { available: fs.existsSync(script), engine: 'Windows.Media.Ocr（离线，无需联网）', script };
}
