import assert from 'node:assert/strict';
import fs from 'node:fs';
import { createRequire } from 'node:module';
import os from 'node:os';
import path from 'node:path';
import { after, type TestContext } from 'node:test';
import { inflate } from '@sparticuz/chromium';
import { type Browser, type BrowserContextOptions, chromium, type Page } from 'playwright-core';
import { barriersOn } from './accessibility.ts';

let browser: Promise<Browser> | undefined;
after(async () => (await browser)?.close());

interface PageOptions extends BrowserContextOptions {
  /** The frame greets the user of a machine that no project is set up on, as it does only once. */
  firstRun?: boolean;
  /** The test is about what a policy keeps the page from; the browser logs each case as an error. */
  policed?: boolean;
}

/** A policy's own words, and those for a service worker that isn't handed out. */
const POLICED = /Content Security Policy|bad HTTP response code \(401\)/;

/**
 * A page in a profile of its own, 1280×800 unless told otherwise. All pages of a test file share one browser. An error
 * that the page logs or lets go, a script or style sheet that does not load, or a page that keeps somebody out when the
 * test ends, fails the test.
 */
export async function openPage(t: TestContext, url: string, given: PageOptions = {}): Promise<Page> {
  const { firstRun, policed, ...options } = given;
  browser ??= startBrowser();
  const context = await (await browser).newContext({
    viewport: { width: 1280, height: 800 },
    locale: 'zh-CN',
    timezoneId: 'Asia/Shanghai',
    ...options,
  });
  if (!firstRun) await context.addInitScript(skipFirstRun);
  await context.addInitScript(takeTime, MOMENTS_MS);
  const faults: string[] = [];
  const logged: string[] = [];
  context.on('weberror', (fault) => faults.push(String(fault.error().stack ?? fault.error())));
  context.on('console', (message) => {
    logged.push(message.text());
    if (message.type() !== 'error' || (policed && POLICED.test(message.text()))) return;
    // A request that a server refuses is logged by the browser itself; the page decides whether that is a fault.
    if (!message.text().startsWith('Failed to load resource')) faults.push(message.text());
  });
  context.on('response', (reply) => {
    const kind = reply.request().resourceType();
    if (policed && reply.status() === 401) return;
    if (reply.status() >= 400 && (kind === 'script' || kind === 'stylesheet')) {
      faults.push(`${reply.status()} for ${reply.url()}`);
    }
  });
  t.after(async () => {
    if (!t.passed) t.diagnostic([...logged.slice(-10), ...(await Promise.all(context.pages().map(shown)))].join('\n'));
    const reported = [...faults]; // an app's frame may keep the checker out, and say so
    const barriers = Promise.all(context.pages().map(barriersOn)).finally(() => context.close());
    await Promise.allSettled([barriers]);
    // Last of all: a failure keeps the runner from the hooks that follow, and programs that a test started would never end.
    t.after(async () => {
      assert.deepEqual(reported, [], 'the page reported errors');
      assert.deepEqual((await barriers).flat(), [], 'not everybody can use the page');
    });
  });
  context.setDefaultTimeout(LONGEST_MS); // a turn starts several programs, and other tests run beside this one
  const page = await context.newPage();
  await page.goto(url);
  return page;
}

/** What stands on a page when its test has failed, which may tell why. */
function shown(page: Page): Promise<string> {
  const text = page.locator('body').innerText({ timeout: 10_000 });
  return text.then((all) => `${page.url()} shows:\n${all.slice(-3000)}`, String);
}

/**
 * Stops the page's time, for its next documents too: what vanishes by itself stays, and what waits for its time waits
 * until the test moves the clock.
 */
export async function stopClock(page: Page): Promise<void> {
  const time = Date.now();
  await page.clock.install({ time });
  await page.clock.pauseAt(time + 3_600_000); // far enough ahead for the slowest machine: it runs until it stops
}

/** As long as `until` waits. */
const LONGEST_MS = 240_000;

/** How long pages show what nobody has to close: a hint, a copied text, what somebody was led to, a question back. */
const MOMENTS_MS = [1200, 1500, 2200, 2400, 2500, 3200, 3600, 4000, 4200, 6000, 8000, 10_000];

/**
 * Runs in every document of the page. A busy machine looks at it late and answers it late: what is shown for a moment
 * stays for half a minute, and the page waits five times as long for a reply.
 */
function takeTime(momentsMs: number[]): void {
  const later = globalThis.setTimeout;
  const patient = (act: (...given: unknown[]) => void, ms = 0, ...given: unknown[]) =>
    later(() => act(...given), momentsMs.includes(ms) ? 30_000 : ms);
  Object.assign(globalThis, { setTimeout: patient });
  const limit = AbortSignal.timeout.bind(AbortSignal);
  AbortSignal.timeout = (ms) => limit(ms * 5);
}

/** Runs in every document of the page; some have no storage. */
function skipFirstRun(): void {
  try {
    globalThis.localStorage.setItem('davudov.skipFirstRun', '1');
  } catch {}
}

async function startBrowser(): Promise<Browser> {
  const home = await unpackedBrowser();
  return chromium.launch({
    executablePath: path.join(home, 'chromium'),
    args: [
      '--no-sandbox', // it starts neither as root nor in most containers
      '--font-render-hinting=none',
      '--host-resolver-rules=MAP *.example 127.0.0.1', // a test's server can stand for any website
    ],
    env: {
      ...process.env,
      LD_LIBRARY_PATH: path.join(home, 'al2023/lib'),
      FONTCONFIG_FILE: path.join(home, 'fonts.conf'),
    },
  });
}

const NEWEST = '@sparticuz/chromium';

/**
 * The browser and the libraries and font that it needs come packed with the npm package; once unpacked they stay.
 * `TEST_BROWSER` names the package of an older browser, `chromium-114`.
 */
export async function unpackedBrowser(): Promise<string> {
  const chosen = packageFolder(process.env.TEST_BROWSER || NEWEST);
  const files = ['al2023.tar.br', 'fonts.tar.br'].map((name) => path.join(packageFolder(NEWEST), 'bin', name));
  const { version } = JSON.parse(fs.readFileSync(path.join(chosen, 'package.json'), 'utf8'));
  const home = path.join(os.tmpdir(), `tarnello-chromium-${version}-${os.userInfo().uid}`);
  if (fs.existsSync(home)) return home;
  const staging = fs.mkdtempSync(`${home}-`);
  const { TMPDIR } = process.env;
  process.env.TMPDIR = staging; // where the package unpacks to
  const parts = [path.join(chosen, 'bin/chromium.br'), ...files].map((file) => inflate(file));
  if (TMPDIR === undefined) delete process.env.TMPDIR;
  else process.env.TMPDIR = TMPDIR;
  await Promise.all(parts);
  fs.writeFileSync(path.join(staging, 'fonts.conf'), fontConfig(path.join(home, 'fonts')));
  try {
    fs.renameSync(staging, home);
  } catch {
    fs.rmSync(staging, { recursive: true, force: true }); // another test file was faster
  }
  return home;
}

const packageFolder = (name: string) => path.join(path.dirname(createRequire(import.meta.url).resolve(name)), '..');

/** The machine's own fonts, and one for a machine that has none. */
function fontConfig(folder: string): string {
  return `<?xml version="1.0"?>
<!DOCTYPE fontconfig SYSTEM "fonts.dtd">
<fontconfig>
  <dir>/usr/share/fonts</dir>
  <dir>/usr/local/share/fonts</dir>
  <dir>${folder}</dir>
  <include ignore_missing="yes">/etc/fonts/conf.d</include>
  <cachedir>${folder}/cache</cachedir>
</fontconfig>
`;
}
