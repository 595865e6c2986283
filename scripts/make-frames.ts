// Prepares the pictures and videos of the simulated cameras. FFmpeg is needed for the videos alone.
import fs from 'node:fs';
import path from 'node:path';
import { codeRoot, replaceFile, replaceJson } from '#common';
import { cameras } from '../services/sim/src/seed.ts';
import { FRAMES_DIR, renderFrameJpeg } from '../services/sim/src/video.ts';
import { type FrameOptions, readOptions, USAGE } from './make-frames/options.ts';
import { encodeVideo, ffmpegVersion, type VideoResult } from './make-frames/video.ts';

/**
 * Time between the stamps of neighbouring frames: frame 3 is stamped 3000 ms after frame 0.
 */
const FRAME_MS = 1000;
const PLAYER = 'http://127.0.0.1:18083/stream/play';

const say = (text: string) => console.log(`[make-frames] ${text}`);
const warn = (text: string) => console.warn(`[make-frames] ${text}`);
/**
 * Gives a text, rounded: 1536 bytes are "2" without decimals and "1.5" with one.
 */
const kilobytes = (bytes: number, decimals = 0) => (bytes / 1024).toFixed(decimals);

/**
 * Runs as the module loads, so the constants that `makeFrames` uses must stand above it. Without
 * options, the usage is printed and nothing is drawn.
 */
const options = readOptions(process.argv.slice(2), warn);
if (options) await makeFrames(options);
else console.log(USAGE);

async function makeFrames(options: FrameOptions): Promise<void> {
  const { frames, width, height, quality } = options;
  // Null means that there is no FFmpeg. The run goes on even so, and only the videos are left out.
  const ffmpeg = await ffmpegVersion();
  say(`输出目录: ${path.relative(codeRoot, FRAMES_DIR)}`);
  say(`帧规格: ${width}x${height} q=${quality} × ${frames} 帧`);
  say(`ffmpeg: ${ffmpeg ?? '未安装（HLS 走降级清单，MJPEG 不受影响）'}`);

  const drawn = options.pictures ? drawPictures(options) : { count: 0, bytes: 0 };
  const hls = options.video ? await encodeVideos(options, ffmpeg !== null) : [];
  // Is written after both steps, and describes this run: a skipped step leaves zero counts or an
  // empty list, even where earlier files remain.
  const record = { frames: drawn.count, width, height, quality, bytes: drawn.bytes, ffmpeg, hls };
  replaceJson(path.join(FRAMES_DIR, 'meta.json'), { generatedAt: new Date().toISOString(), ...record });
  say(`完成。MJPEG 播放页: ${PLAYER}?cameraId=${cameras[0]!.cameraId}`);
}

/** Leaves alone what is there already, unless it is to be drawn anew. */
function drawPictures({ frames, width, height, quality, force }: FrameOptions): { count: number; bytes: number } {
  // Cut to the full second and shared by the cameras, so frames with the same number carry the
  // same stamp in each of them.
  const start = Math.floor(Date.now() / 1000) * 1000;
  let bytes = 0;
  for (const { cameraId } of cameras) {
    for (let seq = 0; seq < frames; seq++) {
      // Two digits keep the names in order up to 99: frame 7 becomes `frame-07.jpg`.
      const file = path.join(FRAMES_DIR, cameraId, `frame-${String(seq).padStart(2, '0')}.jpg`);
      // Only the existence of the file counts. A new size or quality reaches pictures that are
      // there only with `force`.
      if (!force && fs.existsSync(file)) continue;
      const frame = { seq, totalFrames: frames, width, height, quality, cameraId, ts: start + seq * FRAME_MS };
      const picture = renderFrameJpeg(frame);
      replaceFile(file, picture, { flush: false }); // half a picture would count as one that is there
      bytes += picture.length;
      const size = kilobytes(picture.length, 1);
      // The carriage return lets each frame overwrite the progress line of the one before; the
      // empty log after the loop ends that line.
      process.stdout.write(`\r[make-frames] ${cameraId} 渲染帧 ${seq + 1}/${frames}  (${size} KB)`);
    }
    console.log();
  }
  // Counts the skipped pictures too, while `bytes` holds only what was written now. A second run
  // over 10 frames and 3 cameras gives 30 pictures and 0 bytes.
  const count = frames * cameras.length;
  say(`JPEG 帧: ${count} 个，本次写入 ${kilobytes(bytes)} KB`);
  return { count, bytes };
}

async function encodeVideos(options: FrameOptions, hasEncoder: boolean): Promise<VideoResult[]> {
  // A missing encoder is no failure: the empty list goes into `meta.json` and the pictures stay
  // usable.
  if (!hasEncoder) {
    warn('未找到 ffmpeg：跳过切片生成；HLS 将返回降级清单（仅清单可解析）。');
    warn('  MJPEG 通道（浏览器主力）不需要 ffmpeg。');
    return [];
  }
  const results: VideoResult[] = [];
  for (const { cameraId } of cameras) {
    // Cameras are encoded one after another. A result that isn't `ok` is still recorded, but gets
    // no success message.
    const result = await encodeVideo(cameraId, options, warn);
    results.push(result);
    if (result.ok) say(`HLS 切片就绪 ${cameraId} → ${result.files} 个文件 / ${kilobytes(result.bytes)} KB`);
  }
  return results;
}
