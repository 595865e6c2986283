/*
 * Checks the frame-making script from its command line to the stream a client receives, and its
 * option parser separately. The first test runs the script twice in the folder of one running
 * simulator: without an encoder, which leaves only pictures, then with a fake one, which adds
 * videos. The second run relies on the pictures of the first, and the simulator is finally asked
 * for a stream made from them.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { startService } from '#tests/service';
import { tempDir } from '#tests/support';
import { runScript } from '../lib/run.fixture.ts';
import { readOptions } from './options.ts';

/** Stands for FFmpeg: reads the pictures by their pattern and writes a playlist with one segment a camera. */
function installEncoder(t: TestContext): string {
  const folder = tempDir(t);
  const program = path.join(folder, 'ffmpeg.mjs');
  // A copied picture and a playlist make two files for a camera, the count expected below. A path
  // with demo-camera fails instead, so one run shows both outcomes.
  fs.writeFileSync(
    program,
    `import fs from 'node:fs';
    const args = process.argv.slice(2);
    if (args.includes('-version')) { console.log('ffmpeg version 7.1'); process.exit(); }
    const after = (name) => args[args.indexOf(name) + 1];
    const first = after('-i').replace('%02d', '00');
    if (first.includes('demo-camera')) { console.error('No space left'); process.exit(1); }
    fs.copyFileSync(first, after('-hls_segment_filename').replace('%03d', '000'));
    fs.writeFileSync(args.at(-1), '#EXTM3U\\nseg-000.ts\\n');`,
  );
  // The script looks for a program named ffmpeg on PATH, so this wrapper needs that exact name and
  // the executable bit. It calls Node by its full path and passes the arguments on unchanged.
  fs.writeFileSync(path.join(folder, 'ffmpeg'), `#!/bin/sh\nexec '${process.execPath}' '${program}' "$@"\n`, {
    mode: 0o755,
  });
  return folder;
}

test('the simulated cameras show the pictures and videos that were prepared', async (t) => {
  const sim = await startService(t, 'sim', { MOCK_FRAME_SOURCE: 'disk' });
  const frames = path.join(sim.folder, 'var/sim/frames');
  const make = async (args: string[], env = {}) => {
    const { code, output } = await runScript('make-frames.ts', args, { DAVUDOV_INSTALL_DIR: sim.folder, ...env });
    assert.equal(code, 0, output.join('\n'));
    return { output, meta: JSON.parse(fs.readFileSync(path.join(frames, 'meta.json'), 'utf8')) };
  };
  const size = ['--frames', '2', '--width', '101', '--height', '64'];
  // A PATH that leads nowhere hides any FFmpeg on the machine; the run must still end with code 0.
  const first = await make(size, { PATH: '/nowhere' });
  assert.ok(first.output.includes('[make-frames]   MJPEG 通道（浏览器主力）不需要 ffmpeg。'), first.output.join('\n'));
  const { count, width, ffmpeg, bytes } = { count: first.meta.frames, ...first.meta };
  // Three cameras with two frames each give 6, and the odd width 101 is lowered to 100.
  assert.deepEqual([count, width, ffmpeg, first.meta.hls], [6, 100, null, []]);
  assert.ok(bytes > 0);
  assert.deepEqual(fs.readdirSync(path.join(frames, 'CAM-STA-001')), ['frame-00.jpg', 'frame-01.jpg']);

  // The fake encoder's folder comes first, so it wins over an installed FFmpeg.
  const PATH = `${installEncoder(t)}${path.delimiter}${process.env.PATH}`;
  const second = await make(size, { PATH });
  assert.deepEqual([second.meta.frames, second.meta.bytes], [6, 0], 'nothing is drawn twice');
  assert.deepEqual(
    second.meta.hls.map(({ cameraId, ok, files }: { cameraId: string; ok: boolean; files?: number }) => [
      cameraId,
      ok,
      files,
    ]),
    [
      ['CAM-STA-001', true, 2],
      ['CAM-QMN-001', true, 2],
      ['demo-camera-01', false, undefined],
    ],
  );
  assert.ok(second.output.includes('[make-frames] ffmpeg 生成切片失败（demo-camera-01）: No space left'));
  const camera = { cameraId: 'CAM-STA-001' };
  const { body } = await sim.send('POST', '/qx-hmi-service/v2/video/stream/realtime', camera);
  const playlist = await fetch(body.data.streamUrl);
  assert.equal(playlist.headers.get('x-mock-hls'), 'slices');
});

test('options are kept within what the encoder can do', () => {
  const warnings: string[] = [];
  const read = (line: string) => readOptions(line.split(' '), (text) => warnings.push(text));
  // Values outside a range move to its nearest end, so crf 50 becomes 40. A value that is no
  // number, or is missing, takes the usual one of its range: a bare --frames gives 1, though
  // leaving the option out gives 30.
  const cases: [string, object][] = [
    ['--width 641 --height 361', { width: 640, height: 360 }],
    ['--width 10 --height x', { width: 64, height: 360 }],
    ['--quality 5 --crf 50 --fps 2 --frames 0', { quality: 10, crf: 40, fps: 5, frames: 1 }],
    ['--quality 100 --seconds 5 --frames', { quality: 95, frames: 1 }],
    ['--hls-only --no-hls', { pictures: false, video: false, force: true }],
    ['--loop 3 --force', { force: true, frames: 30 }],
  ];
  for (const [line, expected] of cases) assert.partialDeepStrictEqual(read(line), expected, line);
  // An unknown option doesn't take its value along, so --loop 3 warns twice.
  assert.deepEqual(warnings, ['忽略未知参数: --loop', '忽略未知参数: 3']);
  assert.equal(read('--force -h'), null);
});
