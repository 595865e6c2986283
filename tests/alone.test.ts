/*
 * Runs services as programs of their own to test how they treat their data folder at a start. A
 * second service over a folder in use must exit with status 1 and name the reason, and the release
 * service must clear away a half-finished upload.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { codeRoot } from '#common';
import { type ServiceName, startProgram, startService } from './service.ts';

test('a second service over the same data doesn’t start', async (t) => {
  const cases: [name: ServiceName, says: RegExp][] = [
    ['data', /已有另一个数据资产服务在使用/],
    ['market', /已有另一个应用市场在使用/],
    ['release', /已有另一个发布服务在使用/],
  ];
  for (const [name, says] of cases) {
    const { folder } = await startService(t, name);
    const script = path.join(codeRoot, 'services', name, 'src/server.ts');
    // Port 0 takes any free port, so the second program can't fail over a port in use, which would
    // also end it.
    const ports = { DATA_PORT: '0', MARKET_PORT: '0', RELEASE_PORT: '0' };
    const env = { PATH: process.env.PATH, HOME: folder, DAVUDOV_INSTALL_DIR: folder, ...ports };
    const second = startProgram(script, env, folder);
    t.after(second.kill);
    assert.equal(await second.exited, 1, name);
    assert.match(second.output.join('\n'), says);
  }
});

test('the release service begins without the uploads that broke off', async (t) => {
  const service = await startService(t, 'release');
  const half = path.join(service.folder, 'var/release/tmp/1.0.0-0a1b2c3d.part');
  // The file is laid down while the service runs, so it is the restart that has to remove it.
  fs.mkdirSync(path.dirname(half), { recursive: true });
  fs.writeFileSync(half, 'x');
  await service.restart();
  assert.equal(fs.existsSync(half), false);
});
