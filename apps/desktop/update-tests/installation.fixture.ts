/*
 * Lays out an installed client and its update folder below a temporary folder, and gives tests
 * closures that work on those files. The install plan runs in this process with quick replacements
 * for some of its steps, and what would have been launched or killed is noted in two arrays
 * instead. State passes between plan, updater and checks through the files on disk. For repeated
 * starts a test must first write down what is pending, because each start makes a new updater that
 * knows only what lies there.
 */
import { createPrivateKey } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import type { TestContext } from 'node:test';
import { generateKeyPair, sha256Hex, signBytes } from '#artifact';
import { readJson } from '#common';
import * as core from '#runtime/update-core';
import { tempDir } from '#tests/support';
import type { InstallRequest, InstallResult } from '../update-install/request.ts';
import type { InstallSteps } from '../update-install/steps.ts';
import { runInstallPlan } from '../update-install.ts';
import { createUpdater } from '../updater.ts';

export const token = 'ab'.repeat(16);

/** Version 1.0.0, installed, and an installer for 1.1.0 that does what a test says. */
export function installation(t: TestContext) {
  const folder = tempDir(t);
  const at = (...parts: string[]) => path.join(folder, ...parts);
  const write = (name: string, text: string) => {
    fs.mkdirSync(path.dirname(at(name)), { recursive: true });
    fs.writeFileSync(at(name), text);
  };
  const app = 'install/resources/app';
  write('install/DavudovTarnello.exe', '');
  write(`${app}/version.json`, '{"version":"1.0.0"}');
  write(`${app}/old.js`, 'old');
  write(`${app}/config/mine.json`, 'mine');
  write(`${app}/var/data.txt`, 'data');
  write(`${app}/dsh-home/var/deep.txt`, 'deep');
  write('updates/downloads/setup-1.1.0.exe', 'setup');
  write('updates/pending.json', '{}');
  write('updates/install-request.json', '{}');
  const launched: string[][] = [];
  const ended: number[] = [];
  // Leaves `var` and `dsh-home` alone but drops `config`, so `config/mine.json` is there after an
  // install only if the plan brings it back.
  const replace = (version = '1.1.0') => {
    fs.rmSync(at(app, 'old.js'), { force: true });
    fs.rmSync(at(app, 'config'), { recursive: true, force: true });
    write(`${app}/version.json`, JSON.stringify({ version }));
  };
  const steps: Partial<InstallSteps> = {
    spawnInstaller: async () => {
      replace();
      return { code: 0 };
    },
    launchApp: (_, args) => {
      launched.push(args);
      return { pid: 77 };
    },
    waitForHealth: async () => ({ version: '1.1.0' }),
    killTree: (pid) => void ended.push(pid),
  };
  const request: InstallRequest = {
    installer: at('updates/downloads/setup-1.1.0.exe'),
    installDir: at('install'),
    updatesDir: at('updates'),
    targetVersion: '1.1.0',
    previousVersion: '1.0.0',
    healthToken: token,
  };
  return {
    at,
    write,
    replace,
    launched,
    ended,
    request,
    run: (more: Partial<InstallSteps> = {}, change: Partial<InstallRequest> = {}) =>
      runInstallPlan({ ...request, ...change }, { ...steps, ...more }),
    has: (name: string) => fs.existsSync(at(name)),
    /** What waits to be installed, as the updater noted it. */
    sign() {
      const { publicPem, privatePem } = generateKeyPair();
      write(`${app}/config/update-trust.pem`, publicPem);
      // The hash is taken of the same five bytes that were written as the installer, and the
      // signature covers the hash as text. Another call makes a new key pair and overwrites the
      // pem, so only the latest signature fits it.
      const sha256 = sha256Hex('setup');
      const signatureB64 = signBytes(createPrivateKey(privatePem), Buffer.from(sha256));
      return { targetVersion: '1.1.0', file: request.installer, sha256, size: 5, signatureB64 };
    },
    /** Starts the client again and again, as its user does, and lets the installer work whenever it hands over. */
    async startUntilItRuns() {
      for (let starts = 1; ; starts++) {
        const requests: InstallRequest[] = [];
        // Read again in each round, since the plan at the end of the round before may have changed
        // the installed version.
        const version = readJson<{ version?: string }>(at(app, 'version.json'), {}).version;
        const updater = createUpdater({
          core,
          appVersion: version,
          packaged: true,
          installDir: at('install'),
          userDataDir: folder,
          rootDir: at(app),
          spawnInstall: (asked) => requests.push(asked),
        });
        await updater.init();
        if (!(await updater.handleStartup()).handled) return { starts, version };
        // The request names this test process as the one to wait for, and it lives on, hence the
        // 0. The plain `steps` are used, so a step that a test replaced in `run` works normally
        // here.
        await runInstallPlan({ ...requests[0]!, waitPid: 0 }, steps);
      }
    },
    result: () => readJson<InstallResult | null>(at('updates/install-result.json'), null),
    version: () => readJson<{ version?: string }>(at(app, 'version.json'), {}).version,
    /** What lies in the program's folder, and beside it. */
    files: () => [fs.readdirSync(at(app)).sort(), fs.readdirSync(at('install/resources')).sort()],
  };
}
