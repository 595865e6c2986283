/*
 * Draws one frame of a pretend camera recording and returns it as a JPEG. The renderer paints onto
 * a fresh canvas of three byte planes from back to front, because later strokes overwrite earlier
 * ones, and then hands the planes to the encoder. Text arrives as single points that are painted
 * as small squares, so it is clipped like any rectangle.
 */
import { installPath } from '#common';
import { encodeJpeg, type Picture } from './video/jpeg.ts';
import { eachDot } from './video/lettering.ts';

export const FRAME_W = 640;
export const FRAME_H = 360;
export const FRAME_QUALITY = 50;
/** Prepared pictures, a folder a camera. */
export const FRAMES_DIR = installPath('var/sim/frames');
export const HLS_DIR = installPath('var/sim/frames/hls');

export interface Frame {
  /** Which of `totalFrames` it is, from 0. */
  seq: number;
  totalFrames: number;
  width: number;
  height: number;
  quality: number;
  cameraId: string;
  /** The time that its clock shows, in milliseconds. */
  ts: number;
}

/** Brightness, blue and red difference. */
type Colour = [number, number, number];
const WALL: Colour = [52, 134, 124];
const FLOOR: Colour = [78, 130, 126];
const TRAIN: Colour = [150, 132, 118];
const SIGNAL: Colour = [139, 134, 33];
const RED: Colour = [90, 105, 220];
const WHITE: Colour = [235, 128, 128];

/** A platform with a passing train, the camera's id, a live mark, the clock and how far the recording has come. */
export function renderFrameJpeg({ seq, totalFrames, width, height, quality, cameraId, ts }: Frame): Buffer {
  const { picture, fill, write } = canvas(width, height);
  // Lettering and margins grow with the height: 360 rows give a unit of 3, so a letter takes 15 by
  // 21 pixels.
  const unit = Math.max(1, Math.round(height / 120));
  const progress = totalFrames > 0 ? (seq % totalFrames) / totalFrames : 0;
  fill(0, 0, width, height, WALL);
  fill(0, height * 0.7, width, height, FLOOR);
  // At progress 0 the train spans -0.75 to -0.05 of the width, and near 1 it starts at about 1.25.
  // It is out of sight at both ends, so the recording repeats without a jump.
  const train = (progress * 2 - 0.75) * width;
  fill(train, height * 0.42, train + width * 0.7, height * 0.7, TRAIN);
  write(cameraId, 4 * unit, 4 * unit, unit, WHITE);
  fill(width - 34 * unit, 5 * unit, width - 29 * unit, 10 * unit, RED);
  write('LIVE', width - 27 * unit, 4 * unit, unit, WHITE);
  write(new Date(ts).toTimeString().slice(0, 8), 4 * unit, height - 16 * unit, unit, WHITE);
  // The current frame counts as done: of 10 frames, seq 9 fills the width and seq 10 starts again
  // at a tenth.
  fill(0, height - 3 * unit, width * (totalFrames > 0 ? ((seq % totalFrames) + 1) / totalFrames : 0), height, SIGNAL);
  return encodeJpeg(picture, quality);
}

function canvas(width: number, height: number) {
  const plane = () => new Uint8Array(width * height);
  const picture: Picture = { width, height, planes: [plane(), plane(), plane()] };
  const fill = (left: number, top: number, right: number, bottom: number, colour: Colour) => {
    // Without this clamp a train partly outside would spill into the neighbouring rows, which lie
    // next to each other in the plane.
    const within = (at: number, end: number) => Math.min(end, Math.max(0, Math.round(at)));
    const [from, to] = [within(left, width), within(right, width)];
    for (let y = within(top, height); y < within(bottom, height); y++) {
      for (const [index, part] of picture.planes.entries()) part.fill(colour[index]!, y * width + from, y * width + to);
    }
  };
  const write = (text: string, left: number, top: number, size: number, colour: Colour) =>
    eachDot(text, (column, row) => {
      const [x, y] = [left + column * size, top + row * size];
      fill(x, y, x + size, y + size, colour);
    });
  return { picture, fill, write };
}
