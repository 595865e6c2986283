import fs from 'node:fs';
import path from 'node:path';
import type { TestContext } from 'node:test';
import { chromium, type Page } from 'playwright-core';
import { codeRoot, readLines } from '#common';
import { unpackedBrowser } from '#tests/browser/browser';
import { startProgram } from '#tests/service';
import { freePort, tempDir, until } from '#tests/support';

/** The desktop program as a user starts it, in a browser that needs no screen. */
export interface Desktop {
  folder: string;
  userData: string;
  gateway: string;
  pages: string;
  /** The environment in which it is started. */
  settings: Record<string, string>;
  /** The only running program, or a further start of it. */
  start(...args: string[]): ReturnType<typeof startProgram>;
  /** The page in its window. */
  page(): Promise<Page>;
  /**
   * Runs a script in the page with nobody else looking on. `page` stops every new window until it has seen it, and the
   * page that opened it stands still when the program closes that window meanwhile.
   */
  run(script: string): Promise<unknown>;
  /** How many windows and tabs there are. */
  windows(): Promise<number>;
  /** Of each browser that was started, whether it had a window. */
  browsers(): ('window' | 'hidden')[];
  /** How the program called the system's own programs, as `zenity` and `xdg-open`. */
  calls(): { name: string; args: string[] }[];
}

const LONGEST_MS = 5 * 60_000;

export async function desktopOf(t: TestContext, env: Record<string, string> = {}): Promise<Desktop> {
  const started: ReturnType<typeof startProgram>[] = [];
  t.after(() => Promise.all(started.map((program) => program.kill()))); // before their folder goes
  const folder = tempDir(t);
  const userData = path.join(folder, 'user');
  const [gatewayPort, pagesPort, browserPort] = [await freePort(), await freePort(), await freePort()];
  const bin = path.join(folder, 'bin');
  fs.mkdirSync(bin);
  const script = (name: string, text: string) =>
    fs.writeFileSync(path.join(bin, name), `#!/bin/sh\n${text}\n`, { mode: 0o755 });
  const home = await unpackedBrowser();
  // on a small machine, Chromium would keep sites together that it keeps apart on a desk
  const flags = `--headless --no-sandbox --site-per-process --remote-debugging-port=${browserPort}`;
  script(
    'browser',
    `export LD_LIBRARY_PATH='${home}/al2023/lib' FONTCONFIG_FILE='${home}/fonts.conf'
echo "$@" >> '${folder}/browsers'
exec '${home}/chromium' ${flags} "$@" about:blank`,
  );
  const note = path.join(import.meta.dirname, 'system-program.fixture.ts');
  for (const name of ['zenity', 'xdg-open', 'dbus-send']) {
    script(name, `exec '${process.execPath}' '${note}' '${folder}' ${name} "$@"`);
  }
  const settings: Record<string, string> = {
    PATH: `${bin}:${process.env.PATH}`,
    HOME: folder,
    TMPDIR: folder,
    DAVUDOV_BROWSER: path.join(bin, 'browser'),
    DAVUDOV_INSTALL_DIR: path.join(folder, 'install'),
    DAVUDOV_USERDATA: userData,
    DAVUDOV_MOCK_PORT: String(gatewayPort),
    DAVUDOV_WEB_PORT: String(pagesPort),
    ...env,
  };
  const pages = async () => {
    const reply = await fetch(`http://127.0.0.1:${browserPort}/json/list`);
    const targets = (await reply.json()) as { type: string; url: string; webSocketDebuggerUrl: string }[];
    return targets.filter(({ type }) => type === 'page');
  };
  return {
    folder,
    userData,
    gateway: `http://127.0.0.1:${gatewayPort}`,
    pages: `http://127.0.0.1:${pagesPort}`,
    settings,
    start(...args) {
      const program = startProgram(path.join(codeRoot, 'apps/desktop/main.ts'), settings, codeRoot, args);
      started.push(program);
      return program;
    },
    async page() {
      const connect = () => chromium.connectOverCDP(`http://127.0.0.1:${browserPort}`).catch(() => null);
      const browser = await until('the window', connect);
      // A call that is never answered has no limit of its own, and would hold up all other tests.
      const guard = setTimeout(() => browser.close(), LONGEST_MS);
      t.after(() => {
        clearTimeout(guard);
        return browser.close();
      });
      const page = await until('the page', () =>
        browser
          .contexts()[0]
          ?.pages()
          .find((page) => page.url().startsWith('http')),
      );
      page.setDefaultTimeout(LONGEST_MS); // what it shows comes from programs that start meanwhile
      return page;
    },
    async run(script) {
      const shown = await until('the page', async () =>
        (await pages().catch(() => [])).find(({ url }) => url.startsWith(`http://127.0.0.1:${pagesPort}/`)),
      );
      const line = new WebSocket(shown.webSocketDebuggerUrl);
      await new Promise((resolve) => line.addEventListener('open', resolve));
      const answer = new Promise<MessageEvent>((resolve) => line.addEventListener('message', resolve, { once: true }));
      const params = { expression: script, userGesture: true, awaitPromise: true, returnByValue: true };
      line.send(JSON.stringify({ id: 1, method: 'Runtime.evaluate', params }));
      const { result } = JSON.parse((await answer).data);
      line.close();
      return result.result.value;
    },
    windows: async () => (await pages()).length,
    browsers() {
      const file = path.join(folder, 'browsers');
      const started = fs.existsSync(file) ? fs.readFileSync(file, 'utf8').trimEnd().split('\n') : [];
      return started.map((args) => (args.includes('--headless=new') ? 'hidden' : 'window'));
    },
    calls: () => readLines(path.join(folder, 'calls.jsonl')),
  };
}
