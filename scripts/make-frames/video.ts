/*
 * Turns the numbered pictures of a camera into an HLS playlist with segments by running FFmpeg,
 * and can ask FFmpeg for its version. The encoder reads from the camera's frame folder and writes
 * to a folder of the same name under the video folder. When FFmpeg reports failure, the caller
 * gets a warning and a result with ok false, so it can go on with the next camera.
 */
import fs from 'node:fs';
import path from 'node:path';
import { runChild } from '#common';
import { FRAMES_DIR, HLS_DIR } from '../../services/sim/src/video.ts';
import type { FrameOptions } from './options.ts';

export type VideoResult =
  { cameraId: string; ok: true; files: number; bytes: number } | { cameraId: string; ok: false };

const ENCODING_MS = 30 * 60_000;

/** The first line that FFmpeg says about itself; null where there is none. */
export async function ffmpegVersion(): Promise<string | null> {
  const { ok, stdout } = await runChild('ffmpeg', ['-hide_banner', '-version']);
  return ok ? stdout.split('\n')[0]!.trim() : null;
}

/** Makes a video for players out of the pictures that a camera has, whichever run drew them. */
export async function encodeVideo(
  cameraId: string,
  options: FrameOptions,
  warn: (text: string) => void,
): Promise<VideoResult> {
  const folder = path.join(HLS_DIR, cameraId);
  fs.mkdirSync(folder, { recursive: true });
  const { ok, stderr, error } = await runChild('ffmpeg', argumentsFor(cameraId, folder, options), {
    timeoutMs: ENCODING_MS,
  });
  if (!ok) {
    warn(`ffmpeg 生成切片失败（${cameraId}）: ${(error || stderr).slice(0, 400)}`);
    return { cameraId, ok };
  }
  // The playlist counts along with the segments: one segment and index.m3u8 give 2 files.
  const sizes = fs.readdirSync(folder).map((name) => fs.statSync(path.join(folder, name)).size);
  return { cameraId, ok, files: sizes.length, bytes: sizes.reduce((sum, size) => sum + size, 0) };
}

function argumentsFor(cameraId: string, folder: string, { fps, width, height, crf }: FrameOptions): string[] {
  // Each picture lasts a second, and the fps filter repeats it to fill that second. HLS can cut
  // only at key frames, so -g puts one every two seconds to match -hls_time: 12 fps gives 24.
  return [
    ...['-hide_banner', '-loglevel', 'error', '-y'],
    ...['-framerate', '1', '-i', path.join(FRAMES_DIR, cameraId, 'frame-%02d.jpg')],
    ...['-vf', `fps=${fps},scale=${width}:${height}`],
    ...['-c:v', 'libx264', '-preset', 'veryfast', '-tune', 'stillimage', '-pix_fmt', 'yuv420p'],
    ...['-profile:v', 'baseline', '-level', '3.0', '-g', String(2 * fps), '-crf', String(crf)],
    ...['-f', 'hls', '-hls_time', '2', '-hls_list_size', '0', '-hls_playlist_type', 'vod'],
    ...['-hls_segment_filename', path.join(folder, 'seg-%03d.ts'), path.join(folder, 'index.m3u8')],
  ];
}
