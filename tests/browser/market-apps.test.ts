/*
 * Publishes a small web app and opens it twice: first under the market's own host, where the
 * visitor's cookie goes along, then under a separate host for apps, where it does not. The app
 * reports on its own page whether it could learn who is visiting.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startMarket } from '../market/market.ts';
import { publish } from '../market/versions.ts';
import { openPage } from './browser.ts';

/**
 * The addresses are relative, and the script's fetch resolves against the page, so they work only
 * if the page's address ends with the app's folder and a slash.
 */
const FILES = {
  'site/index.html': `<!doctype html><link rel="stylesheet" href="a.css"><h1>水泵</h1><img src="img/pump.svg" alt="">
    <script type="module" src="./js/main.js"></script>`,
  'site/a.css': 'h1 { color: rgb(0, 125, 115) }',
  'site/img/pump.svg': '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="20"/>',
  'site/js/main.js': `const me = await fetch('/market/api/v1/users/me');
    const level = await (await fetch('level.json')).json();
    document.body.append(\`水位 \${level.m}，\${me.status === 200 ? '以访问者身份' : '不知道是谁'}\`);`,
  'site/level.json': '{"m": 2.5}',
};

test('a published web app runs at the address for apps, where it doesn’t know its visitor', async (t) => {
  const market = await startMarket(t);
  const { port } = new URL(market.url);
  // Browsers keep cookies by host name and not by port, so two names for one server are enough to
  // separate them.
  const [own, apps] = [`http://market.example:${port}`, `http://apps.example:${port}`];
  await publish(market, { entry: 'site/index.html' }, FILES);
  const { headers } = await market.person('li@example.com');
  const signIn = { name: 'qz_user', value: headers['x-davudov-token']!, url: own };

  const page = await openPage(t, `${own}/market/user/`);
  await page.context().addCookies([signIn]);
  await page.goto(`${own}/market/run/pump-a?from=market`);
  await page.getByText('水位 2.5，以访问者身份').waitFor(); // there is no other address yet
  await market.line(/MARKET_DELIVERY_BASE/);

  // The app and the person outlive the restart; only the address for apps is new.
  await market.restart({ MARKET_DELIVERY_BASE: `${apps}/` });
  await page.goto(`${own}/market/get/pump-a`);
  await page.getByText('水位 2.5，不知道是谁').waitFor();
  assert.equal(page.url(), `${apps}/market/run/pump-a/`);
  const look = await page.evaluate(() => ({
    colour: getComputedStyle(document.querySelector('h1')!).color,
    picture: document.querySelector('img')!.naturalWidth,
  }));
  // The colour comes from the stylesheet and the width from the picture, so both files must have
  // loaded.
  assert.deepEqual(look, { colour: 'rgb(0, 125, 115)', picture: 40 });
});
