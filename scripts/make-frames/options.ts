import { numberOf } from '#common';
import { FRAME_H, FRAME_QUALITY, FRAME_W } from '../../services/sim/src/video.ts';

export interface FrameOptions {
  /** Of each camera. */
  frames: number;
  width: number;
  height: number;
  quality: number;
  /** Of the video; a frame is shown for a second. */
  fps: number;
  crf: number;
  force: boolean;
  /** What is made: pictures, video or both. */
  pictures: boolean;
  video: boolean;
}

interface Range {
  least: number;
  most?: number;
  /** In place of what is no number. */
  usual: number;
}

const RANGES = {
  frames: { least: 1, usual: 1 },
  width: { least: 64, usual: FRAME_W },
  height: { least: 64, usual: FRAME_H },
  quality: { least: 10, most: 95, usual: FRAME_QUALITY },
  fps: { least: 5, usual: 12 },
  crf: { least: 18, most: 40, usual: 28 },
} satisfies Record<string, Range>;

export const USAGE =
  '用法: node scripts/run.mjs scripts/make-frames.ts [--frames N] [--width W] [--height H] [--quality Q] [--seconds S] [--force] [--no-hls] [--hls-only]';

/** Reads the command line; null when only the usage is wanted. What it doesn't know is told to `warn` and left out. */
export function readOptions(args: string[], warn: (text: string) => void): FrameOptions | null {
  const options: FrameOptions = {
    frames: 30,
    width: FRAME_W,
    height: FRAME_H,
    quality: FRAME_QUALITY,
    fps: 12,
    crf: 28,
    force: false,
    pictures: true,
    video: true,
  };
  const left = [...args];
  for (let arg = left.shift(); arg !== undefined; arg = left.shift()) {
    const name = arg.slice(2);
    if (arg === '--help' || arg === '-h') return null;
    if (arg === '--force') options.force = true;
    else if (arg === '--no-hls') options.video = false;
    else if (arg === '--hls-only') Object.assign(options, { pictures: false, force: true });
    else if (arg === '--seconds')
      left.shift(); // older callers send it; the frames decide how long the video is
    else if (arg.startsWith('--') && isNumbered(name)) options[name] = within(RANGES[name], left.shift());
    else warn(`忽略未知参数: ${arg}`);
  }
  // The video's colours are stored for two by two pixels.
  options.width -= options.width % 2;
  options.height -= options.height % 2;
  return options;
}

function isNumbered(name: string): name is keyof typeof RANGES {
  return Object.hasOwn(RANGES, name);
}

function within({ least, most = Infinity, usual }: Range, text: string | undefined): number {
  const value = Math.trunc(numberOf(text));
  return Math.min(Math.max(Number.isFinite(value) ? value : usual, least), most);
}
