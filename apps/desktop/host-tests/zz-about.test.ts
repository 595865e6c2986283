/*
 * Prints the update texts of the about page and takes pictures of several pages for a person to
 * look at; it asserts nothing and fails only when a step throws or the time limit passes.
 */
import { test } from 'node:test';
import { startReleases } from '#tests/doubles/releases';
import { desktopOf } from './desktop.fixture.ts';

test('look', { timeout: 100_000 }, async (t) => {
  const releases = await startReleases(t);
  releases.publish('9.1.0', Buffer.from('MZ setup'), {});
  const desktop = await desktopOf(t, { DAVUDOV_UPDATE_FEED: releases.feed });
  desktop.start();
  const page = await desktop.page();
  await page.evaluate("location.href = 'about.html'");
  const about = page;
  await about.locator('#status').waitFor();
  await page.waitForTimeout(1000);
  console.log('first:', await about.locator('#update').innerText());
  await about.locator('#check').click();
  await page.waitForTimeout(3000);
  console.log('then:', await about.locator('#update').innerText());
  await about.getByLabel('自动检查并下载更新').uncheck();
  await page.waitForTimeout(1000);
  console.log('auto:', await about.locator('#update').innerText());
  await page.screenshot({ path: '/tmp/shots-tools/desktop.png' });
  const url = new URL(page.url()).origin;
  // Matching requests are held for 2500 ms while each picture is taken 1200 ms after loading, so
  // it shows the page still waiting. The page may have moved on by then, hence the ignored
  // failure.
  await page.route(/selfcheck$|acceptance|summary|cap\/list/, async (r) => { await new Promise((d) => setTimeout(d, 2500)); await r.continue().catch(() => {}); });
  for (const one of ['selfcheck', 'report', 'usage', 'cap']) {
    await page.goto(`${url}/${one}.html`);
    await page.waitForTimeout(1200);
    await page.screenshot({ path: `/tmp/shots-tools/slow-${one}.png` });
  }
  // Handlers may still be sleeping here, and their late errors must not fail the test.
  await page.unrouteAll({ behavior: 'ignoreErrors' });
});
