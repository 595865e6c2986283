/*
 * Runs as a process of its own from an installed folder, so that whole updates can be played
 * through. The order counts: it first gives way to a running installation, then lets the updater
 * handle the startup, and only a client that stays writes `running.pid` and reports itself
 * healthy.
 */
import fs from 'node:fs';
import path from 'node:path';
import { appendLine, codeRoot, isRecord, readJson, replaceFile } from '#common';
import * as core from '#runtime/update-core';
import { createUpdater, isInstalling, readAppVersion } from '../updater.ts';

/**
 * A client that does nothing but what every client does with its updater. What happens goes to `events.jsonl` in the
 * user's folder. `broken` in `version.json` keeps it from coming up.
 */
const args = process.argv.slice(2);
const userDataDir = process.env.DAVUDOV_USERDATA!;
const appVersion = readAppVersion(codeRoot);
const tell = (event: string, more = {}) =>
  appendLine(path.join(userDataDir, 'events.jsonl'), { event, version: appVersion, pid: process.pid, ...more });

// The installation starts the client with `--updated` while it is still noted as running. Without
// this exception the new version would leave at once and never report its health.
if (!args.includes('--updated') && isInstalling(userDataDir)) {
  tell('left alone');
  process.exit(0);
}

const updater = createUpdater({
  core,
  appVersion,
  packaged: true,
  installDir: path.resolve(codeRoot, '../..'),
  userDataDir,
  rootDir: codeRoot,
  config: core.readUpdateConfig(codeRoot).config,
  runtimeExe: path.join(codeRoot, 'runtime', 'node'),
  firstCheckDelayMs: 0,
  healthTimeoutMs: Number(process.env.HEALTH_LIMIT_MS) || undefined,
  quit: () => process.exit(0),
  emit: ({ state, error }) => {
    // Progress would fill the log with entries whose number varies from run to run.
    if (state !== 'downloading') tell(state, error ? { error: error.message } : {});
    if (state === 'failed' && error?.kind === 'connect') setTimeout(updater.check, 10); // the user is impatient
  },
});
const { state, error } = await updater.init();
tell('start', { args: args.join(' ').replace(/[\da-f]{32}/, '…'), state, error: error?.message });
const { handled } = await updater.handleStartup();
if (handled) {
  tell('handed over');
  process.exit(0);
}
replaceFile(path.join(userDataDir, 'updates', 'running.pid'), JSON.stringify({ pid: process.pid, at: Date.now() }));
const { broken } = readJson<{ broken?: boolean }>(path.join(codeRoot, 'version.json'), {}, isRecord);
// A broken version stays alive but never reports its health, so the installation waiting for it
// runs into its time limit.
if (!broken) {
  updater.markHealthyFromArgv(args);
  updater.start();
  tell('up');
}
process.on('SIGUSR2', () => updater.apply().then((result) => tell('applied', result)));
setInterval(() => fs.existsSync(userDataDir) || process.exit(), 200); // the test is over
