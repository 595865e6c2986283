/*
 * Breaks one thing at a time around the issuing, approving and revoking of keys, then checks what
 * is left in the market's files and at the data service. Some tests run a whole market from
 * `startDataMarket`; others take `decisionsOver`, which puts the decisions straight over a
 * temporary folder and a started data service, so that one collaborator can be swapped for a
 * failing one. The steps within a test build on each other: a fault comes after the state it is
 * meant to hit, and later checks use the keys and requests left before.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { asked, dataAdmin, PUMPS, startDataMarket } from '#tests/market/data';
import { API, admin } from '#tests/market/market';
import { startService } from '#tests/service';
import { serve, setEnv, tempDir } from '#tests/support';
import * as requests from '../app-key-requests.ts';
import { getKey, listKeys, revealKey, saveKey } from '../appkeys.ts';
import { createDataChannel } from './channel.ts';
import { createDataKeyChecks } from './key-check.ts';
import { createAppKeyIssuing } from './key-issuing.ts';
import { createRequestDecisions } from './request-decisions.ts';

const names = (folder: string) => fs.readdirSync(folder).sort();

/** Takes a file's place, so that it can neither be read nor written, by root neither. */
function block(folder: string, name: string): void {
  // `force` allows for a file that doesn't exist yet. A directory is not removed without
  // `recursive`, so the same name can't be blocked twice in a row.
  fs.rmSync(path.join(folder, name), { force: true });
  fs.mkdirSync(path.join(folder, name));
}

test('a key that could not be kept is revoked', async (t) => {
  const { market, keysAtData } = await startDataMarket(t);
  block(market.dataRoot, 'appkeys.json');
  const reply = await market.send('POST', `${API}/app-keys`, { appId: 'pump-a', dataScopes: [PUMPS] }, admin);
  assert.deepEqual([reply.status, reply.body.error], [500, 'vault_save_failed']);
  // The code `vault_save_failed` also stands for a vault key that can't be opened, where nothing
  // is issued. Only the message shows that a key was issued and then taken back.
  assert.match(reply.body.message, /^签发成功但写入市场 KEY 库失败，已吊销该 KEY：/);
  assert.deepEqual(
    (await keysAtData('pump-a')).map(({ status }) => status),
    ['revoked'],
  );
});

/** The market's decisions in front of the real data service, without the market around them. */
async function decisionsOver(t: TestContext) {
  const folder = tempDir(t);
  const data = await startService(t, 'data', { DATA_ADMIN_TOKEN: dataAdmin['x-data-admin'] });
  const dataChannel = createDataChannel({ base: data.url, token: dataAdmin['x-data-admin'] });
  const appKeys = createAppKeyIssuing(folder, dataChannel);
  const keyChecks = createDataKeyChecks(dataChannel);
  const { dataScopes, ...terms } = asked('pump-a');
  const filed = { ...terms, dataScopes, devId: 'dev_1', requester: '张工', writePurpose: '', days: 30, note: '' };
  const { request } = await requests.create(folder, filed);
  // Tests spread what they don't name into `createRequestDecisions`, so `dataChannel`, `appKeys`
  // and `keyChecks` have to keep the names of its collaborators.
  return { folder, data, dataChannel, appKeys, keyChecks, request };
}

test('a key whose request could not be marked as approved is revoked', async (t) => {
  const { folder, appKeys, request, ...others } = await decisionsOver(t);
  const ledger = path.join(folder, 'app-key-requests.json');
  const before = fs.readFileSync(ledger);
  const breaking = {
    ...appKeys,
    // The ledger has to break between issuing and noting. Blocked any earlier, the pending request
    // could not be read, and the approval would end before there was a key to revoke.
    async issueAppKey(terms: Parameters<typeof appKeys.issueAppKey>[0]) {
      const issued = await appKeys.issueAppKey(terms);
      block(folder, 'app-key-requests.json');
      return issued;
    },
  };
  const failing = createRequestDecisions(folder, { ...others, appKeys: breaking });
  await assert.rejects(failing.approve(request.id, '审批人'), {
    reason: 'request_save_failed',
    message: /^签发成功但写入申请台账失败，已吊销该 KEY：/,
  });
  // The vault is a file of its own and still writable, so the revocation is noted there along with
  // its reason.
  assert.deepEqual(
    listKeys(folder).map(({ status, revokeReason }) => [status, revokeReason]),
    [['revoked', 'market_request_save_failed']],
  );

  // With its old content back, the ledger shows the request as pending again. The revoked key is
  // not taken up, as only active ones count as left over, so this approval issues a new one.
  fs.rmdirSync(ledger);
  fs.writeFileSync(ledger, before);
  const approved = await createRequestDecisions(folder, { ...others, appKeys }).approve(request.id, '审批人');
  assert.equal(getKey(folder, approved.keyId!)?.status, 'active');
});

test('the key of an approval that broke off half-way is used by the next one, or goes with the request', async (t) => {
  const { folder, appKeys, request, ...others } = await decisionsOver(t);
  const decisions = createRequestDecisions(folder, { ...others, appKeys });
  // Has to match the label that an approval gives its key, because a left-over key is recognised
  // by that alone.
  const label = `数据授权申请 ${request.id}`;
  // Issuing without noting anything in the request leaves the same state as an approval that
  // stopped in between.
  const issued = await appKeys.issueAppKey({ appId: 'pump-a', label, dataScopes: [PUMPS], ttlDays: 30 });
  assert.equal((await decisions.approve(request.id, '审批人')).keyId, issued.keyId);
  assert.equal(listKeys(folder).length, 1);

  // Set back by hand, since only pending requests can be decided. The key keeps its label and is
  // still active, so the rejection finds it and revokes it.
  await requests.update(folder, request.id, { status: 'pending' });
  await decisions.reject(request.id, '审批人', '用途不明');
  assert.deepEqual([listKeys(folder).length, getKey(folder, issued.keyId)?.status], [1, 'revoked']);

  // Another key may have taken its place in between, and opens other data.
  await requests.update(folder, request.id, { status: 'pending' });
  await appKeys.issueAppKey({ appId: 'pump-a', label, dataScopes: [PUMPS], ttlDays: 30 });
  const fault = { ...PUMPS, dataDomains: ['fault'] };
  // Without the label this key doesn't belong to the request. The request asks for `PUMPS` and the
  // app now keeps `fault`, so the approval needs both, in that order; the left-over key would be
  // used only if it opened both now.
  await appKeys.issueAppKey({ appId: 'pump-a', dataScopes: [fault] });
  assert.deepEqual((await decisions.approve(request.id, '审批人')).grant?.dataScopes, [PUMPS, fault]);
});

test('requests are listed also while the data service says nothing', async (t) => {
  const { folder, request, dataChannel, ...others } = await decisionsOver(t);
  // Neither resolves nor rejects, so only the time limit in `inFull` can end the wait. That makes
  // this test last about five seconds.
  const silent = { ...dataChannel, ask: () => new Promise<never>(() => {}) };
  const decisions = createRequestDecisions(folder, { ...others, dataChannel: silent });
  assert.deepEqual(await decisions.inFull([request]), [request]);
});

test('with a damaged key of the vault nothing is issued and nothing is written', async (t) => {
  const { market, keysAtData, file, decide } = await startDataMarket(t);
  const request = await file('pump-a');
  const secret = path.join(market.dataRoot, 'appkey-secret');
  fs.writeFileSync(secret, 'abc\n');
  // Taken after the damage, so that a new file, or a new secret in place of the damaged one, would
  // show up in the comparison below.
  const before = names(market.dataRoot);
  const issued = await market.send('POST', `${API}/app-keys`, { appId: 'pump-a', dataScopes: [PUMPS] }, admin);
  assert.deepEqual([issued.status, issued.body.error], [500, 'vault_save_failed']);
  assert.equal((await decide(request.id, 'approve')).status, 500);
  assert.deepEqual([names(market.dataRoot), fs.readFileSync(secret, 'utf8')], [before, 'abc\n']);
  // The vault key is opened before the data service is asked, so there is no key to take back
  // either.
  assert.deepEqual(await keysAtData('pump-a'), []);

  // A missing secret doesn't stop the issuing here as a damaged one does. The failed approval left
  // the request pending, so it can be decided again.
  fs.rmSync(secret);
  assert.equal((await decide(request.id, 'approve')).status, 200);
});

test('a vault opens with its own key alone, and a damaged one is kept', async (t) => {
  const folder = tempDir(t);
  // Every plain object inherits `constructor` and `toString`. A kept key may have such a name, and
  // one that was never saved must not be found.
  const key = { keyId: 'constructor', appId: 'pump-a', raw: 'qzkey_dev-cloud-gz_pump-a_0123' };
  setEnv(t, { MARKET_KEY_SECRET: 'one' });
  // Both saves start together, and neither may overwrite what the other wrote.
  await Promise.all([saveKey(folder, key), saveKey(folder, { ...key, keyId: 'k_2', raw: 'eighteen-character' })]);
  assert.deepEqual([revealKey(folder, 'constructor'), getKey(folder, 'k_2')?.mask], [key.raw, '****']);
  assert.equal(getKey(folder, 'toString'), null);
  setEnv(t, { MARKET_KEY_SECRET: 'two' });
  assert.throws(() => revealKey(folder, 'constructor'));

  const file = path.join(folder, 'appkeys.json');
  fs.writeFileSync(file, '{"keys": [');
  const said = t.mock.method(console, 'error', () => {});
  assert.deepEqual(listKeys(folder), []);
  await saveKey(folder, key);
  assert.ok(said.mock.callCount() > 0);
  const kept = names(folder).find((name) => name.startsWith('appkeys.json.damaged-'))!;
  assert.equal(fs.readFileSync(path.join(folder, kept), 'utf8'), '{"keys": [');
  // The mask drops the file type bits. What remains lets only the owner read and write the damaged
  // copy, which may still hold keys.
  assert.equal(fs.statSync(path.join(folder, kept)).mode & 0o777, 0o600);
});

test('without an answer of the data service nothing counts as approved', async (t) => {
  const { market, data, developer, approver, file, decide } = await startDataMarket(t);
  const standing = async () => {
    const { status, key, grant, warnings } = (await market.get(`${API}/dev/apps/pump-a/data-key`, developer)).body;
    return [status, key.status, grant, ...warnings.map(({ code }: { code: string }) => code)];
  };
  // The second request is filed while the data service still runs, so that only its approval meets
  // the outage.
  const [first, second] = [await file('pump-a'), await file('pump-a', { dataScopes: [{ ...PUMPS, system: 'FAS' }] })];
  assert.equal((await decide(first.id, 'approve')).status, 200);
  await data.kill();
  // The vault still has the key as active, but that alone is not reported as an approval: the
  // state is unknown and no grant is shown.
  assert.deepEqual(await standing(), ['unknown', 'unknown', null, 'data_unreachable']);
  const refused = await decide(second.id, 'approve');
  assert.deepEqual([refused.status, refused.body.error], [502, 'data_unreachable']);
  const waiting = await market.get(`${API}/app-key-requests?status=pending`, approver);
  assert.deepEqual(
    waiting.body.requests.map(({ id }: { id: string }) => id),
    [second.id],
  );

  // A bare 404 is enough for a warning here, whereas revoking also wants the reason in the reply.
  const other = await market.restart({ DATA_BASE: await serve(t, (_, res) => res.writeHead(404).end()) });
  const lost = await other.get(`${API}/dev/apps/pump-a/data-key`, developer);
  assert.equal(lost.body.warnings[0].code, 'key_not_found_in_data');
  const alone = await other.restart({ DATA_BASE: '' });
  const unknown = await alone.get(`${API}/dev/apps/pump-a/data-key`, developer);
  assert.equal(unknown.body.warnings[0].code, 'data_not_configured');
  assert.equal((await alone.get(`${API}/data/base-key`, approver)).body.error, 'data_not_configured');
});

test('what only looks like an answer of the data service revokes and decides nothing', async (t) => {
  const { market, approver, file, decide } = await startDataMarket(t);
  const { id } = await file('pump-a');
  const { keyId } = (await decide(id, 'approve')).body;
  let status = 200;
  const page = await serve(t, (_, res) => res.writeHead(status, { 'content-type': 'text/html' }).end('<h1>?</h1>'));
  const astray = await market.restart({ DATA_BASE: page });
  // Assigns the outer `status` instead of declaring a new one, because the page server reads that
  // variable at each request. Neither a 200 with HTML nor a 404 without the service's own reason
  // may pass for a revocation.
  for (status of [200, 404]) {
    const revoked = await astray.send('POST', `${API}/app-keys/${keyId}/revoke`, {}, admin);
    assert.equal(revoked.body.error, 'revoke_failed');
    const decided = await astray.send('POST', `${API}/data-requests/1/approve`, {}, approver);
    assert.deepEqual([decided.status, decided.body.error], [502, 'data_unreachable']);
  }
  assert.equal(getKey(market.dataRoot, keyId)?.status, 'active');
});
