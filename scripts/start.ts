// npm start: builds the pages, runs the local gateway and the page server, and stops both on Ctrl+C.
import { type ChildProcess, spawn } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import { codeRoot, fetchJson, installPath } from '#common';
import { resolveDsh } from '#runtime';
import { buildPages } from './build-pages.ts';

const host = '127.0.0.1';
const gatewayPort = process.env.MOCK_PORT || '18080';
const pagesPort = process.env.WEB_PORT || '18090';

await buildPages();
// the gateway takes only pages from there for the user
const env: NodeJS.ProcessEnv = { ...process.env, WEB_PORT: pagesPort };
// An installed agent runtime comes first; the project's own serves where there is none.
if (!resolveDsh().exists) env.DAVUDOV_DSH_BIN = path.join(codeRoot, 'apps/agent/main.mjs');

const children = [
  run('services/mock/src/server.ts', 'gateway', gatewayPort),
  run('scripts/serve-web.ts', 'page-server', pagesPort),
];
let stopping = false;
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => stop(0));

const pages = `http://${host}:${pagesPort}/shell.html`;
await Promise.all([answers(`http://${host}:${gatewayPort}/health`), answers(pages)]);
console.log(`\n  Tarnello runs. Open ${pages}\n  Ctrl+C stops it.\n`);

/** Warnings are shown; what is merely said goes to a log file. */
function run(script: string, name: string, port: string): ChildProcess {
  const file = installPath('var', 'log', `${name}.log`);
  fs.mkdirSync(path.dirname(file), { recursive: true });
  const log = fs.openSync(file, 'w');
  const stdio = ['ignore', log, 'inherit'] as const;
  const child = spawn(process.execPath, [path.join(codeRoot, script)], { cwd: codeRoot, env, stdio: [...stdio] });
  fs.closeSync(log);
  child.on('exit', () => {
    if (stopping) return;
    console.error(`The ${name} has ended (see ${file}). If port ${port} is in use, stop what uses it.`);
    stop(1);
  });
  return child;
}

function stop(code: number): void {
  if (stopping) return;
  stopping = true;
  let left = children.filter((child) => child.exitCode === null && child.kill()).length;
  const ended = () => {
    left--;
    if (left <= 0) process.exit(code);
  };
  for (const child of children) child.once('exit', ended);
  if (left === 0) process.exit(code);
  setTimeout(() => process.exit(code), 5000).unref();
}

async function answers(url: string): Promise<void> {
  while (!stopping && (await fetchJson(url, { timeoutMs: 1000 })).status === 0) {
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
}
