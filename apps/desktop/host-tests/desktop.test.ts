/*
 * Runs the real desktop program and checks it from outside, by exit codes, open ports, files on
 * disk, recorded calls to system programs and what its pages return. A test first takes a fixture,
 * with a folder and free ports of its own, then starts the client and only then asks for the page,
 * since that call waits for a browser that the client has to launch. What the client does in reply
 * to an act comes with a delay, so such effects are polled with `until` instead of being read
 * once.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { DesktopBridge } from '#contracts/desktop';
import { serve, until } from '#tests/support';
import { desktopOf } from './desktop.fixture.ts';

// The functions given to `evaluate` run in the page.
declare const davudovShell: DesktopBridge;
/**
 * Just the members that the callback adding an iframe uses. The value exists only in the page, so
 * touching it outside `evaluate` throws a ReferenceError in Node.
 */
declare const document: {
  createElement(name: string): Record<string, unknown>;
  body: { append(child: unknown): void };
};

const PNG = fs.readFileSync(path.join(import.meta.dirname, '../icon.png'));
/**
 * An error status counts as an answer too, because `fetch` rejects only when no response can be
 * had.
 */
const answers = (url: string) =>
  fetch(url).then(
    () => true,
    () => false,
  );

test('the client runs in one window, and ends with it', async (t) => {
  const desktop = await desktopOf(t);
  const client = desktop.start();
  const page = await desktop.page();
  assert.equal(page.url(), `${desktop.pages}/shell.html`);
  assert.deepEqual([await answers(desktop.gateway), await answers(desktop.pages)], [true, true]);
  const marker = path.join(desktop.userData, 'updates/running.pid');
  const running = () => JSON.parse(fs.readFileSync(marker, 'utf8')).pid;
  assert.equal(running(), client.pid);
  assert.equal(await desktop.start().exited, 0, 'a second start');
  // `startHost` awaits `platform.claim` before it calls `markRunning`, so a second start has to
  // leave without writing its own pid over the first one's.
  assert.equal(running(), client.pid);

  await page.close();
  assert.equal(await client.exited, 0);
  // The ports can be probed without polling, because `quit` waits for the children to end before
  // the process exits.
  assert.deepEqual([await answers(desktop.gateway), await answers(desktop.pages)], [false, false]);
  assert.ok(!fs.existsSync(marker));
});

test('nothing stays behind when the client is killed, and the next start works', async (t) => {
  const desktop = await desktopOf(t);
  const client = desktop.start();
  await desktop.page();
  // SIGKILL lets no handler run, neither `quit` nor the `exit` listener in host.ts, so the two
  // servers have to end without being told.
  process.kill(client.pid, 'SIGKILL');
  await until('gateway and page server to end', async () => {
    return !(await answers(desktop.gateway)) && !(await answers(desktop.pages));
  });
  desktop.start();
  const page = await desktop.page();
  assert.equal(page.url(), `${desktop.pages}/shell.html`);
});

test('a finished task is told while nobody looks, and a click on the notice leads to it', async (t) => {
  const desktop = await desktopOf(t);
  desktop.start();
  const page = await desktop.page();
  const browser = await page.context().newCDPSession(page);
  const isWindow = (state: string) =>
    until(`the ${state} window`, async () => {
      return (await browser.send('Browser.getWindowForTarget')).bounds.windowState === state;
    });
  // In place of the system's notices, which a machine without a screen has not: one that is clicked at once.
  let beside = 0;
  // The id of the top frame, by which the listener below tells its context from those of the same
  // name in inner frames.
  const { frameTree } = await browser.send('Page.getFrameTree');
  browser.on('Runtime.executionContextCreated', ({ context }) => {
    // The frames in the page have such places too, and load whenever the machine has time for them.
    if (context.name === 'tarnelloHost' && context.auxData?.frameId === frameTree.frame.id) beside = context.id;
  });
  await page.waitForLoadState(); // an earlier document takes its contexts with it
  // Enabling also reports the contexts that already exist, so the listener has to be registered
  // before this.
  await browser.send('Runtime.enable');
  // The class replaces `Notification` in that one context only, but the DOM is shared with the
  // page, so the text left in `data-notice` can be read from there. The timeout lets the caller
  // set `onclick` after the constructor has returned.
  const notice = `Notification = class {
    static permission = 'granted';
    constructor(title, { body }) {
      document.documentElement.dataset.notice = title + ' | ' + body;
      setTimeout(() => this.onclick());
    }
  }`;
  // While the context is not yet known the call fails, which counts as "not yet"; `beside` is read
  // again on each try.
  await until('the place beside the page', () =>
    browser.send('Runtime.evaluate', { expression: notice, contextId: beside }).then(
      () => true,
      () => false,
    ),
  );

  // Not awaited here: it settles with the session id once a notice is clicked, so it must be
  // listening before any task is reported.
  const opened = page.evaluate(() => new Promise((resolve) => void davudovShell.notify.onOpen(resolve)));
  const report = { title: '查水位', sessionId: 'session-1', ok: false, stopped: false };
  await page.evaluate((task) => davudovShell.notify.done(task), { ...report, sessionId: 'seen' });
  await page.evaluate(() => davudovShell.windowControls.minimize());
  await isWindow('minimized');
  await page.evaluate((task) => davudovShell.notify.done(task), report);
  assert.equal(await opened, 'session-1');
  assert.equal(await page.locator('html').getAttribute('data-notice'), 'Tarnello | 任务失败：查水位');
  await isWindow('normal');

  await page.evaluate(() => davudovShell.windowControls.minimize());
  await isWindow('minimized');
  // The running client gave `platform.claim` a callback that shows its window, so a further start
  // brings the minimized one back.
  assert.equal(await desktop.start().exited, 0, 'a second start');
  await isWindow('normal');
});

test('pages reach the desk through their window, and only from its top', async (t) => {
  const desktop = await desktopOf(t);
  desktop.start();
  const page = await desktop.page();
  // `/away` leads to another host, `/moved` stays on this server, and every other path gives the
  // picture.
  const pictures = await serve(t, (req, res) => {
    if (req.url === '/away') res.writeHead(302, { location: 'http://pictures.example/a.png' }).end();
    else if (req.url === '/moved') res.writeHead(302, { location: '/b.png' }).end();
    else res.end(PNG);
  });
  /** What a call gives, or the message with which it fails. */
  const call = <T, V>(act: (value: V) => Promise<T>, value: V) =>
    page
      .evaluate(act as never, value as never)
      .catch((fault) => fault.message.replace(/.*Error: |\n.*/gs, '')) as Promise<T>;

  const download = (url: string) => call((address) => davudovShell.image.download(address, '泵 1'), pictures + url);
  const downloads = path.join(desktop.folder, 'Downloads');
  assert.deepEqual(await download('/moved'), { ok: true, path: path.join(downloads, '泵 1.png') });
  // The same name is asked for twice: the first file is 泵 1.png, so the second becomes 泵 1-1.png
  // and nothing is overwritten.
  assert.deepEqual(await download('/'), { ok: true, path: path.join(downloads, '泵 1-1.png') });
  assert.deepEqual(fs.readFileSync(path.join(downloads, '泵 1-1.png')), PNG);
  // The address asked for is local and only its redirect is not, so the target of a redirect has
  // to be checked as well.
  assert.equal(await download('/away'), '只允许本机图片地址');
  const saved = path.join(desktop.folder, 'a.png');
  assert.deepEqual(await call((url) => davudovShell.image.saveAs(url, 'a'), `${pictures}/`), { ok: true, path: saved });
  assert.deepEqual(fs.readFileSync(saved), PNG);
  assert.deepEqual(await call((url) => davudovShell.image.copy(url), `${pictures}/`), { ok: true });
  // This address is a local one, but it serves HTML, so the refusal must come from the content.
  assert.equal(await call((url) => davudovShell.image.copy(url), `${desktop.pages}/shell.html`), '不是有效图片');

  // The gateway knows this program by its token, but no such file.
  const missing = await call((id) => davudovShell.artifact.open(id), 'a_1_1');
  assert.deepEqual(missing, { ok: false, message: '定位失败（HTTP 404）' });
  // `status` takes no argument; the 0 only fills the value that `call` requires.
  assert.equal((await call((_: unknown) => davudovShell.update.status(), 0)).packaged, false);

  assert.equal(await call((url) => davudovShell.openExternal(url), 'file:///etc/passwd'), '只允许 http(s) 链接');
  // Neither has the page's origin: the gateway differs by port, and `localhost` differs by host
  // name although the same server answers.
  for (const origin of [desktop.gateway, desktop.pages.replace('127.0.0.1', 'localhost')]) {
    const name = new URL(origin).host;
    await page.evaluate(
      (src) => document.body.append(Object.assign(document.createElement('iframe'), { src })),
      origin,
    );
    const frame = await until(`the frame of ${name}`, () => page.frames().find((one) => one.url().includes(name)));
    assert.equal(await frame.evaluate('typeof davudovShell + typeof tarnelloHost'), 'undefinedundefined', name);
    await assert.rejects(frame.evaluate('top.davudovShell'), /cross-origin/);
  }

  const app = page.frames().find((one) => one.url().startsWith(desktop.gateway))!;
  // One frame is blank and the other sandboxed with an opaque origin; neither loads a document
  // from a server.
  await app.evaluate(`document.body.innerHTML = '<iframe></iframe><iframe sandbox="allow-scripts" srcdoc="app">'`);
  const inner = await until('the frames in the app', () => {
    const frames = app.childFrames();
    return frames.some((one) => one.url() === 'about:srcdoc') ? frames : null;
  });
  // Each frame has its own globals, so the constructor being gone from the page says nothing about
  // the frames inside it.
  for (const frame of [page, app, ...inner]) {
    assert.equal(await frame.evaluate('typeof RTCPeerConnection'), 'undefined', `${frame.url()} calls others`);
  }
});

test('links of the page open in the system’s browser, and nothing else does', async (t) => {
  const desktop = await desktopOf(t);
  desktop.start();
  await until('the frame page', () => desktop.run('Boolean(window.davudovShell && document.body)'));
  await desktop.run("document.querySelector('iframe').contentWindow.location = '/about.html'; 0");
  await desktop.run("davudovShell.openExternal('https://example.com/a b')");
  // The mailto address must not reach `xdg-open`, hence its absence from `links`. The final 0
  // gives `run` a plain value to return in place of a window.
  await desktop.run("open('https://example.com/new'); open('mailto:li@example.org'); 0");
  await desktop.run(`document.body.insertAdjacentHTML('beforeend', '<a id="tab" href="https://example.com/tab">tab</a>');
    document.getElementById('tab').dispatchEvent(new MouseEvent('click', { ctrlKey: true, bubbles: true, cancelable: true }))`);
  const opened = () => desktop.calls().flatMap(({ name, args }) => (name === 'xdg-open' ? args : []));
  await until('every link', () => opened().length === 3);
  const links = ['https://example.com/a%20b', 'https://example.com/new', 'https://example.com/tab'];
  // The links may arrive in any order, so they are sorted; the comparison would also show a fourth
  // one.
  assert.deepEqual(opened().sort(), links);
  await until('one window', async () => (await desktop.windows()) === 1);
});
