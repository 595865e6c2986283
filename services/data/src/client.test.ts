/*
 * Runs the chat gateway against a live data service and checks what the client can do with its
 * key. Calls scripted for the model go through the gateway to the service, and the results are
 * read from the events of the turn, while approvals, audit and engine writes are looked up in the
 * service itself. The last test leaves the chat out and files data requests over the gateway,
 * which takes the user from a session file.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { replaceFile } from '#common';
import { read, startChat } from '#tests/chat';
import { modelScript } from '#tests/doubles/model';
import { startGateway, type TestGateway } from '#tests/gateway';
import { admin, PUMP, READ_ALL, startData } from './data-service.fixture.ts';

const READ = { tool: 'device_get_properties', input: { deviceCode: PUMP } };
const WRITE = { tool: 'device_set_property', input: { deviceCode: PUMP, code: 'APumpStartStopControl', value: 1 } };

/** What the agent's tools answered in one turn. */
async function toolResults(gateway: TestGateway, ...calls: { tool: string; input: object }[]): Promise<string[]> {
  const turn = read(gateway, '/chat/stream', { message: modelScript(...calls, '好') });
  await turn.see('done');
  // Events of other kinds are dropped, so the results stand in the order of the calls and can be
  // destructured by position.
  return turn.events.flatMap((event) => (event.kind === 'tool_result' ? [String(event.result)] : []));
}

test('the chat’s agent reads a pump through the service, under the client’s key', async (t) => {
  const service = await startData(t);
  const { app, keyId } = await service.issue('desktop', { kind: 'dev', dataScopes: undefined });
  const client = { DATA_BASE: service.url, DATA_APIKEY: app['x-data-api-key'] };
  const { gateway } = await startChat(t, client);
  const [reading, refused] = await toolResults(gateway, READ, WRITE);
  assert.match(reading!, /8 项属性(.|\n)*traceId/);
  assert.match(refused!, /out_of_scope/);
  const { records } = (await gateway.get('/data/v1/audit/me')).body.data;
  // The newest record comes first: the write was called second and stands on top.
  assert.deepEqual(
    records.map(({ capabilityId, outcome, keyId: by }: Record<string, string>) => [capabilityId, outcome, by]),
    [
      ['device.set_property', 'denied', keyId],
      ['device.get_properties', 'success', keyId],
    ],
  );

  // Who was given a key that may write still waits for an approver.
  const write = READ_ALL.map((scope) => ({ ...scope, access: 'write' }));
  // The gateway still holds the first key. That its write is now held instead of refused shows
  // that the grant follows the app.
  await service.issue('desktop', { kind: 'dev', dataScopes: write });
  const [held] = await toolResults(gateway, WRITE);
  const { approvalId } = JSON.parse(held!);
  const approved = await service.send('POST', `/data/v1/approvals/${approvalId}/approve`, {}, admin);
  // One engine write in all: neither the refused call nor the waiting one reached the engine
  // before the approval.
  assert.deepEqual([approved.status, service.engine.writes().length], [200, 1]);

  // Nothing is expected to listen on port 1, so the engine fails while the service itself still
  // answers.
  await service.restart({ ENGINE_BASE: 'http://127.0.0.1:1' });
  assert.match((await toolResults(gateway, READ))[0]!, /unreachable/);
  const verified = (await service.get('/data/v1/audit/verify', admin)).body.data;
  assert.deepEqual([verified.ok, verified.total], [true, 5]);
});

test('a client without a key makes itself none', async (t) => {
  const service = await startData(t);
  const ledgers = path.join(service.folder, 'var/dataauth');
  const { gateway } = await startChat(t, { DATA_BASE: service.url, DATA_DIR: ledgers });
  assert.match((await toolResults(gateway, READ))[0]!, /unauthorized_app/);
  // The gateway was pointed at the service's own ledger folder, and even so the refused call must
  // not leave a key file there.
  assert.equal(fs.existsSync(path.join(ledgers, 'keys.jsonl')), false);
});

test('a user asks for data in the client, and sees nobody else’s requests', async (t) => {
  const service = await startData(t);
  const { app } = await service.issue('desktop', { kind: 'dev', dataScopes: undefined });
  const gateway = await startGateway(t, { DATA_BASE: service.url, DATA_APIKEY: app['x-data-api-key'] });
  const signIn = (email: string) => {
    const session = { user: { email }, token: `token-of-${email}`, at: Date.now() };
    replaceFile(path.join(gateway.userData, 'state/market-session.json'), JSON.stringify(session));
  };
  signIn('li@x');
  const wanted = { appId: 'pump-card', system: 'BAS', category: 'fault', purpose: '值守', days: 7 };
  // The requester in the body is ignored: the answer names li@x, who is signed in, and not boss@x.
  const filed = await gateway.send('POST', '/data-requests', { ...wanted, requester: 'boss@x' });
  assert.deepEqual([filed.status, filed.body.data.requester, filed.body.data.status], [201, 'li@x', 'pending']);
  const mine = async () => (await gateway.get('/data-requests/me')).body.data.requests;
  assert.deepEqual(await mine(), [filed.body.data]);
  await service.send('POST', `/data/v1/requests/${filed.body.data.id}/approve`, {}, admin);
  assert.equal((await mine())[0].status, 'approved');
  // Same gateway and same key, so only the changed session file can empty the list.
  signIn('wu@x');
  assert.deepEqual(await mine(), []);
});
