/*
 * Hands an image's paths to text recognition and reports on the engine. `available` means that the
 * script exists on disk; `info` does not run it, so a true value does not prove that recognition
 * works.
 */
import fs from 'node:fs';
import { textOf } from '#common';
import * as calls from '#contracts/uploads';
import { route, routeGroup, serve } from '#server';
import { featureForm } from '../http.ts';
import { recogniseImage, recognitionScript } from '../uploads/recognise.ts';

export const routes = routeGroup({ envelope: featureForm }, [
  serve(calls.recogniseText, {}, ({ body }) => {
    const image = { path: textOf(body?.path), relPath: textOf(body?.relPath) };
    return recogniseImage(image, { force: Boolean(body?.force) });
  }),
  route('GET', '/ocr/info', { public: true }, info),
]);

function info() {
  const script = recognitionScript();
  return { available: fs.existsSync(script), engine: 'Windows.Media.Ocr（离线，无需联网）', script };
}
