// npm start: builds the pages, runs the local gateway and the page server, and stops both on Ctrl+C.
// npm start -- --demo: the same with imitated pumps, to try everything without equipment.
import { type ChildProcess, spawn } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import { parseArgs } from 'node:util';
import { codeRoot, describeError, endInOrder, fetchJson, installPath, isPortFree } from '#common';
import { buildPages } from './build-pages.ts';
import { startDemo } from './lib/demo.ts';
import { gatewayDefaults } from './lib/gateway-defaults.ts';
import { holderOf } from './lib/ports.ts';

const host = '127.0.0.1';
const gatewayPort = process.env.MOCK_PORT || '18080';
const pagesPort = process.env.WEB_PORT || '18090';
const gateway = `http://${host}:${gatewayPort}`;
const pages = `http://${host}:${pagesPort}/shell.html`;

const { demo } = readOptions();
await checkPorts({ MOCK_PORT: gatewayPort, WEB_PORT: pagesPort });
await buildPages().catch((fault) => {
  if (fault.code !== 'EACCES') throw fault;
  refuse(`Files here belong to another user, perhaps since a start with sudo: sudo chown -R $USER "${codeRoot}"`);
});
const env: NodeJS.ProcessEnv = {
  ...process.env,
  WEB_PORT: pagesPort, // the gateway takes only pages from there for the user
  ...gatewayDefaults(),
  ...(demo && (await startDemo(gateway))),
};

const children = [run('services/mock/src/server.ts', 'gateway'), run('scripts/serve-web.ts', 'page-server')];
let stopping = false;
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => stop(0));

await Promise.all([answers(`${gateway}/health`), answers(pages)]);
if (!stopping) greet();

function readOptions(): { demo: boolean } {
  try {
    const { values } = parseArgs({ options: { demo: { type: 'boolean', default: false } } });
    // Without the two dashes before it, npm takes the option for its own and says so in a variable only.
    return { demo: values.demo || process.env.npm_config_demo === 'true' };
  } catch (error) {
    return refuse(`${describeError(error)}\nnpm start -- --demo starts the demonstration.`);
  }
}

/** A second start would otherwise fail halfway, and with an error that names nobody. */
async function checkPorts(ports: Record<string, string>): Promise<void> {
  const taken: string[] = [];
  for (const [setting, port] of Object.entries(ports)) {
    if (!(Number(port) > 0 && Number(port) < 65536)) refuse(`${setting}=${port} is no port.`);
    if (await isPortFree(Number(port), host)) continue;
    const holder = (await holderOf(Number(port))) || 'another program';
    taken.push(`Port ${port} is taken by ${holder}. Stop it, or choose another port with ${setting}.`);
  }
  if (!taken.length) return;
  const [health, page] = await Promise.all([`${gateway}/health`, pages].map((url) => fetchJson(url)));
  const runs = health?.json?.data?.role && page?.text.includes('Tarnello');
  refuse([...(runs ? [`Tarnello runs already: ${pages}`] : []), ...taken].join('\n'));
}

function refuse(text: string): never {
  console.error(text);
  process.exit(1);
}

function greet(): void {
  const lines = demo
    ? [
        `Tarnello runs as a demonstration. Open ${pages}`,
        'Its pumps are imitated: nothing here reaches real equipment.',
        'What the agent wants to switch waits for you: npm run approve',
      ]
    : [`Tarnello runs. Open ${pages}`];
  console.log(['', ...lines, 'Ctrl+C stops it.', ''].join('\n  ').trimEnd(), '\n');
}

/**
 * Warnings are shown; what is merely said goes to a log file. The end of the channel between the two processes makes
 * the child end in order, also where no signal could ask for it.
 */
function run(script: string, name: string): ChildProcess {
  const file = installPath('var', 'log', `${name}.log`);
  fs.mkdirSync(path.dirname(file), { recursive: true });
  const log = fs.openSync(file, 'w');
  const stdio = ['ignore', log, 'inherit', 'ipc'] as const;
  const child = spawn(process.execPath, [path.join(codeRoot, script)], { cwd: codeRoot, env, stdio: [...stdio] });
  fs.closeSync(log);
  child.on('exit', () => {
    if (stopping) return;
    console.error(`The ${name} has ended (see ${file}).`);
    stop(1);
  });
  return child;
}

async function stop(code: number): Promise<void> {
  if (stopping) return;
  stopping = true;
  await endInOrder(children);
  process.exit(code);
}

async function answers(url: string): Promise<void> {
  while (!stopping && (await fetchJson(url, { timeoutMs: 1000 })).status === 0) {
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
}
