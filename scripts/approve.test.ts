/*
 * Plays two administrators who decide on the same held writes. One is the approval script in a
 * child process, the other a direct request to the gateway. The order matters: the script must
 * have read its list before the other approves the first write.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import path from 'node:path';
import { test } from 'node:test';
import { codeRoot, killTree } from '#common';
import { DEFAULT_DEVICE, startEngine } from '#tests/doubles/engine';
import { startGateway } from '#tests/gateway';
import { until } from '#tests/support';

test('of two approvers, the one who comes too late for a write is still asked about the others', async (t) => {
  const engine = await startEngine(t);
  const env = { DATA_DEVKEY_WRITE: '1', DATA_AUTH_ADMIN_TOKEN: 'admin-secret' };
  const gateway = await startGateway(t, { ...env, ENGINE_BASE: engine.url });
  const { key } = (await gateway.send('POST', '/dataauth/devkey?appId=demo-app')).body.data;
  const hold = async (value: number) => {
    const write = { deviceCode: DEFAULT_DEVICE, code: 'APumpStartStopControl', value };
    const held = await gateway.send('POST', '/cap/device.set_property/invoke', write, { 'x-data-api-key': key });
    return held.body.data.approvalId as string;
  };
  // Held one after the other, so that the script, which reverses the list it gets, asks about
  // value 1 first.
  const [first] = [await hold(1), await hold(0)];

  const child = spawn(process.execPath, [path.join(codeRoot, 'scripts/approve.ts')], {
    env: { ...process.env, ...env, MOCK_PORT: new URL(gateway.url).port },
  });
  t.after(() => killTree(child));
  let printed = '';
  // Questions come on stdout, but a refusal is printed on stderr.
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding('utf8').on('data', (text) => {
      printed += text;
    });
  }
  const prints = (text: string) => until(text, () => printed.includes(text));
  // Once this question shows, the script already holds both tickets, so approving the first one
  // now makes its own answer come too late.
  await prints('APumpStartStopControl = 1');
  await gateway.send('POST', `/approvals/${first}/approve`, {}, { 'x-data-auth-admin': 'admin-secret' });
  child.stdin.write('y\n');
  await prints('不能批准');
  await prints('APumpStartStopControl = 0');
  // Ending the input along with the last answer lets the script finish.
  child.stdin.end('y\n');
  await prints('Approved: executed.');
  // Two writes, not three: the late approval didn't switch the pump a second time.
  assert.deepEqual(
    engine.writes().map(({ body }) => body.properties),
    [{ APumpStartStopControl: 1 }, { APumpStartStopControl: 0 }],
  );
});
