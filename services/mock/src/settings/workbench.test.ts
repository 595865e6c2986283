import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { isAlive } from '#common';
import { startGateway } from '#tests/gateway';
import { until } from '#tests/support';

async function startClient(t: TestContext, env: Record<string, string> = {}) {
  const gateway = await startGateway(t, { DEEPSEEK_API_KEY: 'key', ...env });
  const folder = path.join(gateway.install, 'dsh');
  const ask = async (what: string) => (await gateway.get(`/dsh/${what}`)).body.data;
  return {
    gateway,
    ask,
    // Kept apart from the start of the gateway, so that a test can first ask while there is no
    // runtime. It may be called once per gateway, since `mkdirSync` fails on an existing folder.
    install() {
      fs.mkdirSync(folder);
      fs.writeFileSync(path.join(folder, 'package.json'), '{"type":"module","bin":"start.ts"}');
      fs.copyFileSync(path.join(import.meta.dirname, 'workbench.fixture.ts'), path.join(folder, 'start.ts'));
    },
  };
}

/** What the workbench tells of how it was started. */
async function visit(
  url: string,
): Promise<{ args: string[]; home: string; key: string; token?: string; parent: number }> {
  return (await fetch(url)).json() as never;
}

test('the workbench is started on demand, once, and anew when its address is used up', async (t) => {
  const { gateway, ask, install } = await startClient(t, { WORKBENCH: 'stderr', ENGINE_TOKEN: 'secret' });
  assert.deepEqual(await ask('info'), { ready: false, url: '', error: 'dsh_not_found' });
  assert.deepEqual(await ask('status'), { running: false, pid: null, url: '' });
  install();
  // Two requests at the same moment must share one start and get the same address.
  const [first, same] = await Promise.all([ask('info?fresh=1'), ask('info')]);
  assert.deepEqual([first.ready, first.error, same.url], [true, null, first.url]);
  // The fixture prints the last 15 characters 20 ms later, so an address taken too early would
  // lack the `_t` at its end.
  assert.match(first.url, /^http:\/\/127\.0\.0\.1:\d+\/\?token=\d+-x{20}_t$/);
  const status = await ask('status');
  assert.deepEqual([status.running, status.url], [true, first.url.replace(/token=.*/, 'token=***')]);

  const start = await visit(first.url);
  // Index 3 is the path of the patch file, which follows `--patch`. It is taken out and judged by
  // its content, and the fixed arguments are compared without it.
  const [patch] = start.args.splice(3, 1);
  assert.deepEqual(start.args, ['--profile', 'web', '--patch', '--no-open', '--port', '0']);
  assert.match(fs.readFileSync(patch!, 'utf8'), /command: "\/.*mcp-server/s);
  // The gateway was given an `ENGINE_TOKEN`, but the child must not see it; the model key does
  // reach it.
  assert.deepEqual([start.home, start.key, start.token], [path.join(gateway.install, 'dsh-home'), 'key', undefined]);

  assert.deepEqual(await ask('info'), { ready: true, url: first.url, reused: true });
  // From here on the fixture answers 401 to its own address, which forces a new start.
  await fetch(new URL('/close', first.url));
  const second = await ask('info');
  assert.deepEqual([second.ready, second.url === first.url], [true, false]);
  // Waiting for the old process lets its exit handler run before the status is read again.
  await until('the old workbench has ended', () => !isAlive(status.pid));
  const { pid, url } = await ask('status');
  assert.ok(pid !== status.pid && url, 'its end leaves the new one known');
  assert.ok(!gateway.output.join('\n').includes('token='));
});

// The fixture prints a foreign host with a token and a local one without; neither may be taken for
// the address.
test('a workbench that ends before it can be opened is told as such', async (t) => {
  const { ask, install } = await startClient(t, { WORKBENCH: 'broken' });
  install();
  assert.deepEqual(await ask('info'), { ready: false, url: '', error: 'exited' });
  assert.equal((await ask('status')).running, false);
});

test('the workbench ends with the gateway', async (t) => {
  const { ask, install } = await startClient(t);
  install();
  const { url } = await ask('info');
  const { pid } = await ask('status');
  // The parent of the workbench is the gateway process, so this ends the gateway and not the
  // child.
  process.kill((await visit(url)).parent, 'SIGTERM');
  await until('the workbench has ended too', () => !isAlive(pid));
});
