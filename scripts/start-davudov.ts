// Starts and stops the lab's set on the usual ports: gateway, page server and, if wanted, the IoT engine.
// node scripts/run.mjs scripts/start-davudov.ts [-WithEngine] [-Stop] [-MockPort <port>] [-WebPort <port>]
import { spawn } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import { codeRoot, holdsWithin, installPath, isAlive } from '#common';
import { buildPages } from './build-pages.ts';
import { listeningPorts, portFree } from './dev/slot/ports.ts';
import { endService, spawnDetached } from './dev/slot/processes.ts';
import { gatewayDefaults } from './lib/gateway-defaults.ts';
import { readSwitches } from './lib/switches.ts';

const LONGEST_START_MS = 60_000;
const ENGINE_PORT = '9012';
const COLLECTOR_PORT = '2117';

const usual = { withEngine: false, stop: false, mockPort: '18080', webPort: '18090' };
/**
 * A switch that can't be read ends the program with code 2 before anything is started or stopped.
 */
const { withEngine, stop, mockPort, webPort } = readSwitches(process.argv.slice(2), usual, (reason) => {
  console.error(reason);
  process.exit(2);
});
const runtime = process.env.DAVUDOV_NODE || process.execPath;

// The constants above must be set by now, since both functions read them as soon as they are
// called.
if (stop) await stopAll();
else await startAll();

/** Ends whatever listens on the two ports, whoever started it. */
async function stopAll(): Promise<void> {
  console.log('== 停止服务 ==');
  for (const [name, port] of Object.entries({ mock: mockPort, web: webPort })) {
    // The listeners are looked up afresh for each port, as ending the first program may have
    // changed them. A port without a listener is passed over.
    const pid = (await listeningPorts()).get(Number(port));
    if (!pid) continue;
    await endService(pid);
    console.log(`  已停止 ${name} (:${port})`);
  }
  console.log('物联组件如需停止，请执行其 bin\\stop_all.bat');
}

async function startAll(): Promise<void> {
  console.log(`== 启动 davudov ==\n  运行时 ${runtime}`);
  await buildPages();
  // The gateway takes only the pages of the page server for the user.
  const env = { ...process.env, ...gatewayDefaults(), MOCK_PORT: mockPort, WEB_PORT: webPort };
  await bringUp('services/mock/src/server.ts', {
    port: mockPort,
    env,
    pauseMs: 400,
    texts: ['mock 已在运行', '启动 mock'],
  });
  // Runs once the wait for the gateway is over, even if that one failed, because bringUp reports a
  // program that doesn't listen and doesn't throw.
  await bringUp('scripts/serve-web.ts', { port: webPort, env, pauseMs: 300, texts: ['静态页已在运行', '启动静态页'] });
  if (withEngine) await startEngine();
  printAddresses();
}

interface Program {
  port: string;
  env: NodeJS.ProcessEnv;
  /** Between two looks at whether it listens. */
  pauseMs: number;
  texts: [runsAlready: string, starts: string];
}

async function bringUp(script: string, { port, env, pauseMs, texts }: Program): Promise<void> {
  const [runsAlready, starts] = texts;
  // Whatever listens on the port counts as the running program, so a repeated start leaves it
  // alone.
  if (await listens(port)) {
    console.log(`  ${runsAlready} (:${port})`);
    return;
  }
  process.stdout.write(`  ${starts} ...`);
  const log = installPath('var', 'log', `port-${port}.log`);
  const pid = await spawnDetached({ runtime, args: [path.join(codeRoot, script)], env, log });
  // a busy machine takes its time: what still starts hasn't failed
  await holdsWithin(LONGEST_START_MS, pauseMs, async () => !isAlive(pid) || (await listens(port)));
  // The wait ends for a dead process as well as for a listening one, so the port decides which it
  // was.
  const isUp = await listens(port);
  console.log(isUp ? ` OK (:${port})` : ` 失败\n  日志 ${log}`);
}

async function startEngine(): Promise<void> {
  const folder = process.env.ENGINE_DIR?.trim();
  // The engine is optional: without its folder or start.bat the gateway and the pages stay up and
  // the start goes on.
  if (!folder || !fs.existsSync(path.join(folder, 'start.bat'))) {
    console.log('  未找到物联组件目录，跳过 Engine');
    return;
  }
  if (await listens(ENGINE_PORT)) {
    console.log(`  Engine 已在运行 (:${ENGINE_PORT})`);
    return;
  }
  process.stdout.write('  启动物联组件 Engine（约 26 秒）...');
  const options = { cwd: folder, detached: true, windowsHide: true, stdio: 'ignore' } as const;
  const engine = spawn('cmd.exe', ['/c', 'start.bat', '-nopause'], options);
  engine.on('error', () => {}); // it won't come up, and that is told below
  // Lets this script end while the engine keeps running.
  engine.unref();
  // Waits up to 80 s, with 2 s between looks, for both ports. The result is not used; the line
  // below goes by the engine's port alone.
  await allListen([ENGINE_PORT, COLLECTOR_PORT], 80_000, 2000);
  console.log((await listens(ENGINE_PORT)) ? ` OK (:${ENGINE_PORT})` : ' 超时，看日志');
}

function allListen(ports: string[], limitMs: number, pauseMs: number): Promise<boolean> {
  // The ports must all listen in the same look; one that came up and went away again doesn't
  // count.
  return holdsWithin(limitMs, pauseMs, async () => (await Promise.all(ports.map(listens))).every(Boolean));
}

async function listens(port: string): Promise<boolean> {
  // A port that can't be had is taken as one with a listener.
  return !(await portFree(Number(port)));
}

function printAddresses(): void {
  const pages = `http://127.0.0.1:${webPort}`;
  console.log(`
== 地址 ==
  Mock 接口  http://127.0.0.1:${mockPort}（请求要带 AppToken 授权）
  数据目录   ${pages}/catalog.html
  应用市场   ${pages}/market/ (反代公有云)
  能力调测   ${pages}/cap.html
  审计       ${pages}/audit.html
  验收       node scripts/run.mjs scripts/acceptance-01-02.ts`);
}
