/*
 * Serves what a camera's media address names: an endless multipart stream of JPEGs, a single
 * snapshot, or an HLS playlist with its segments. Playlists and segments come from disk when
 * prepared and otherwise from constant stand-alone replies, so a player gets an answer either way.
 * The live stream follows the frame source, while the snapshot is drawn whatever the source.
 */
import fs from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import path from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { Refusal } from '#common';
import { sendFile } from '#server';
import { FRAME_H, FRAME_QUALITY, FRAME_W, FRAMES_DIR, HLS_DIR, renderFrameJpeg } from './video.ts';

/** Where the pictures of a live stream come from: prepared files, or drawn for each viewer. */
export type FrameSource = 'disk' | 'drawn';

/**
 * Thirty pictures at 500 ms each make a cycle of 15 seconds.
 */
const FRAMES = 30;
const FRAME_MS = 500;
const BOUNDARY = 'frame';

const PLAYLIST = { 'content-type': 'application/vnd.apple.mpegurl', 'cache-control': 'no-store' };
const SEGMENT = { 'content-type': 'video/mp2t' };
/** A playlist that any player can read, for a camera without prepared video. Its segment shows nothing. */
const EMPTY_PLAYLIST = [
  '#EXTM3U',
  '#EXT-X-VERSION:3',
  '#EXT-X-TARGETDURATION:2',
  '#EXT-X-PLAYLIST-TYPE:VOD',
  '#EXTINF:2.0,',
  'seg-000.ts',
  '#EXT-X-ENDLIST',
  '',
].join('\n');
/**
 * Only the first four bytes are overwritten, the rest stay 0xff. Sixteen such packets of 188 bytes
 * make a segment of 3008 bytes.
 */
const EMPTY_PACKET = Buffer.alloc(188, 0xff).fill(Buffer.from([0x47, 0x1f, 0xff, 0x10]), 0, 4);
const EMPTY_SEGMENT = Buffer.concat(new Array(16).fill(EMPTY_PACKET));

export async function sendMedia(
  req: IncomingMessage,
  res: ServerResponse,
  media: { cameraId: string; name: string; source: FrameSource },
): Promise<void> {
  const { cameraId, name, source } = media;
  if (name === 'live.mjpeg') return streamPictures(res, cameraId, source);
  if (name === 'snapshot.jpg') {
    res.writeHead(200, { 'content-type': 'image/jpeg', 'cache-control': 'no-store' });
    res.end(pictureAt(cameraId, Date.now()));
    return;
  }
  // This also checks the name: `seg-000.ts` passes, `seg-1.ts` does not, and nothing with a path
  // separator reaches the join below.
  const kind = name === 'index.m3u8' ? PLAYLIST : /^seg-\d{3,}\.ts$/.test(name) ? SEGMENT : null;
  if (!kind) throw new Refusal('unknown_code', `unknown_media: ${name}`);
  // Headers for the fallback may be written only when `sendFile` has not answered already.
  if (await sendFile(req, res, path.join(HLS_DIR, cameraId, name), { ...kind, 'x-mock-hls': 'slices' })) return;
  res.writeHead(200, { ...kind, 'x-mock-hls': 'fallback' });
  res.end(kind === PLAYLIST ? EMPTY_PLAYLIST : EMPTY_SEGMENT);
}

async function streamPictures(res: ServerResponse, cameraId: string, source: FrameSource): Promise<void> {
  // The folder is listed once per viewer, so frames added later show up only on a new connection.
  const files = source === 'disk' ? preparedFrames(cameraId) : [];
  res.writeHead(200, {
    'content-type': `multipart/x-mixed-replace; boundary=${BOUNDARY}`,
    'cache-control': 'no-store',
  });
  for (let seq = 0; !res.destroyed; seq++) {
    // With three files, seq 3 starts again at the first. With none, the remainder is NaN, the
    // lookup gives undefined and the picture is drawn instead.
    const file = files[seq % files.length];
    const picture = file ? await fs.promises.readFile(file) : pictureAt(cameraId, Date.now());
    const head = `--${BOUNDARY}\r\ncontent-type: image/jpeg\r\ncontent-length: ${picture.length}\r\n\r\n`;
    const sent = res.write(Buffer.concat([Buffer.from(head), picture, Buffer.from('\r\n')]));
    // Waiting for `close` too lets the loop end when the viewer leaves before the buffer drains;
    // `drain` alone might never come.
    if (!sent) await new Promise((resolve) => res.once('drain', resolve).once('close', resolve)); // a slow viewer
    await pause(FRAME_MS);
  }
}

function pictureAt(cameraId: string, ts: number): Buffer {
  // The number follows the clock, not the viewer: at 16 000 ms it is 32 % 30 = 2 for everybody.
  const seq = Math.floor(ts / FRAME_MS) % FRAMES;
  const size = { width: FRAME_W, height: FRAME_H, quality: FRAME_QUALITY };
  return renderFrameJpeg({ seq, totalFrames: FRAMES, ...size, cameraId, ts });
}

function preparedFrames(cameraId: string): string[] {
  return fs
    .globSync('frame-*.jpg', { cwd: path.join(FRAMES_DIR, cameraId) })
    .sort((a, b) => a.length - b.length || a.localeCompare(b))
    .map((name) => path.join(FRAMES_DIR, cameraId, name));
}
