import fs from 'node:fs';
import { textOf } from '#common';
import type { RouteContext, RouteSpec } from '#server';
import { type Answer, answerRoute, refuse, success } from '../plane/answer.ts';
import { recogniseImage, recognitionScript } from '../uploads/recognise.ts';

export const routes: RouteSpec[] = [
  answerRoute('POST', '/ocr', recognise),
  answerRoute('GET', '/ocr/info', () => success(info()), { public: true }),
];

async function recognise({ body }: RouteContext): Promise<Answer> {
  const image = { path: textOf(body?.path), relPath: textOf(body?.relPath) };
  const found = await recogniseImage(image, { force: Boolean(body?.force) });
  if (found.ok) return success(found.data);
  return refuse(found.error === 'file_not_found' ? 404 : 400, found.error);
}

function info() {
  const script = recognitionScript();
  return { available: fs.existsSync(script), engine: 'Windows.Media.Ocr（离线，无需联网）', script };
}
