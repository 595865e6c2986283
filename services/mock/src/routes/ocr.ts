import fs from 'node:fs';
import { textOf } from '#common';
import type { OcrResult } from '#contracts/uploads';
import { type RouteContext, route, routeGroup } from '#server';
import { featureForm } from '../http.ts';
import { recogniseImage, recognitionScript } from '../uploads/recognise.ts';

export const routes = routeGroup({ envelope: featureForm }, [
  route('POST', '/ocr', {}, recognise),
  route('GET', '/ocr/info', { public: true }, info),
]);

function recognise({ body }: RouteContext): Promise<OcrResult> {
  const image = { path: textOf(body?.path), relPath: textOf(body?.relPath) };
  return recogniseImage(image, { force: Boolean(body?.force) });
}

function info() {
  const script = recognitionScript();
  return { available: fs.existsSync(script), engine: 'Windows.Media.Ocr（离线，无需联网）', script };
}
