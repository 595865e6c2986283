/*
 * Takes an installed client through a whole update: a release is published, the client fetches it,
 * the page asks to apply it, and the next version comes up by itself. Old and new process share
 * one debugging port, so the first must have exited before the next page is sought. The marker
 * file tells which process is behind a page.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { isAlive } from '#common';
import type { DesktopBridge } from '#contracts/desktop';
import { startReleases } from '#tests/releases';
import { until } from '#tests/support';
import { installClient } from '../update-tests/installed-client.fixture.ts';
import { desktopOf } from './desktop.fixture.ts';

declare const davudovShell: DesktopBridge;

const PROGRAM = {
  parts: ['package.json', 'node_modules', 'packages', 'services/mock', 'scripts/serve-web.ts', 'apps'],
  script: 'apps/desktop/main.ts',
};

test('the user lets the running client restart as its next version', async (t) => {
  // The updated client is not started by this test, so it can be ended only through its noted pid.
  const pids = new Set<number>();
  t.after(async () => {
    for (const pid of pids) {
      if (isAlive(pid)) process.kill(pid);
      await until(`process ${pid} to end`, () => !isAlive(pid));
    }
  });
  const releases = await startReleases(t);
  const desktop = await desktopOf(t);
  const client = installClient(
    t,
    {
      'config/update.json': JSON.stringify({ feed: releases.feed, downloadBase: releases.downloadBase }),
      'config/update-trust.pem': releases.trustKey,
    },
    PROGRAM,
  );
  // These two are left out so that the installed client keeps its own folders; ports and browser
  // come from the fixture.
  const { DAVUDOV_INSTALL_DIR, DAVUDOV_USERDATA, ...settings } = desktop.settings;
  Object.assign(client.env, settings);
  /** Its page, and the process behind it. */
  const nextPage = async () => {
    const page = await desktop.page();
    pids.add(JSON.parse(fs.readFileSync(path.join(client.updates, 'running.pid'), 'utf8')).pid);
    return page;
  };
  await releases.publish('1.1.0', client.setup('1.1.0'));

  const closed = client.start();
  const page = await nextPage();
  // Each poll runs a new check, until the download is ready.
  const state = () => page.evaluate(async () => (await davudovShell.update.check()).state);
  await until('the installer', async () => (await state()) === 'ready');
  const apply = page.evaluate(() => davudovShell.update.apply());
  await apply.then(
    (answer) => assert.deepEqual(answer, { ok: true, state: 'applying' }),
    () => {}, // the window has closed before a busy machine could hand on its answer
  );
  assert.equal(await closed, 0);

  const next = await nextPage();
  assert.equal(await next.evaluate(async () => (await davudovShell.update.status()).current), '1.1.0');
  const result = path.join(client.updates, 'install-result.json');
  await until('the outcome', () => fs.existsSync(result));
  assert.equal(JSON.parse(fs.readFileSync(result, 'utf8')).status, 'installed');
  // A set keeps a repeated pid once, so two entries prove that another process took over.
  assert.equal(pids.size, 2);
});
