/*
 * Follows app keys from the request through approval, use and revocation to expiry, with a market
 * and a data service running side by side. The tests act over HTTP as developer, approver or
 * administrator, and compare what the market reports with what the data service holds or allows.
 * Each test starts its own pair of services, but inside a test the steps build on one another: a
 * key approved early is often the one that must stop or go on working at the end.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { DataScope } from '#contracts/dataauth';
import { asked, dataAdmin, developerOf, PUMPS, startDataMarket } from '#tests/market/data';
import { API, admin } from '#tests/market/market';
import { newVersion } from '#tests/market/versions';
import { putArtifact } from '../store.ts';

test('a developer gets a key for an app, changes it for another one and loses it', async (t) => {
  const { market, data, developer, approver, file, decide, keysAtData } = await startDataMarket(t);
  // The app id `constructor` is also a property that plain JavaScript objects inherit. A lookup
  // that didn't tell own entries from inherited ones would find something here, where the status
  // has to be `none`.
  const standing = async () => (await market.get(`${API}/dev/apps/constructor/data-key`, developer)).body;
  assert.deepEqual([(await standing()).status, (await standing()).request], ['none', null]);

  const request = await file('constructor');
  // Naming a domain twice and writing the access in capitals doesn't make a new request: the reply
  // points to the one already pending, with the same id.
  const again = { ...PUMPS, dataDomains: ['level', 'runStatus', 'level'], access: 'READ' };
  const second = await market.send(
    'POST',
    `${API}/app-key-requests`,
    asked('constructor', { dataScopes: [again] }),
    developer,
  );
  assert.deepEqual([second.status, second.body.existing, second.body.request.id], [201, true, request.id]);
  assert.equal((await standing()).status, 'pending');

  // Five approvals of one request race each other. One may win and the other four get 409, and the
  // data service must end up with a single key; an approval that issued its key before claiming
  // the request would leave extra ones there.
  const clicks = await Promise.all(Array.from({ length: 5 }, () => decide(request.id, 'approve')));
  assert.deepEqual(clicks.map(({ status }) => status).sort(), [200, 409, 409, 409, 409]);
  const [key, ...more] = await keysAtData('constructor');
  assert.equal(more.length, 0);
  const approved = clicks.find(({ status }) => status === 200)!.body;
  assert.deepEqual([approved.keyId, approved.request.status], [key!.keyId, 'approved']);

  const found = await standing();
  assert.equal(found.status, 'approved');
  assert.deepEqual([found.key.keyId, found.key.status, found.grant.dataScopes], [key!.keyId, 'active', [PUMPS]]);
  // Neither the approval replies nor the developer's view may contain the start of a plaintext
  // key.
  assert.doesNotMatch(JSON.stringify([clicks, found]), /qzkey_/);

  // Whoever is signed in gets a token for the app, which lasts as long as its key.
  const token = (headers: Record<string, string>, body = {}) =>
    market.send('POST', `${API}/apps/constructor/data-token`, body, headers);
  const issued = await token(approver, { ttlSec: 60 });
  assert.deepEqual([issued.status, issued.body.keyId, issued.body.expiresIn], [200, key!.keyId, 60]);
  // Kept as a function because the same token is tried again further down, after its key has been
  // revoked.
  const me = () => data.get('/data/v1/me', { authorization: `Bearer ${issued.body.token}` });
  assert.equal((await me()).body.data.appId, 'constructor');

  // The first request is decided, so this files a new one, with the days given as a string. Its
  // approval brings a second key, which becomes the one the developer sees, while the first stays
  // valid until somebody revokes it.
  const next = (await decide((await file('constructor', { days: '30' })).id, 'approve')).body;
  assert.notEqual(next.keyId, key!.keyId);
  assert.equal((await standing()).keyId, next.keyId);
  const revoke = (keyId: string) => market.send('POST', `${API}/app-keys/${keyId}/revoke`, { reason: '换新' }, admin);
  assert.equal((await revoke(key!.keyId)).status, 200);
  // The token falls with the key it was issued from, even though the app already has a newer key.
  assert.equal((await me()).body.reason, 'key_revoked');
  assert.equal((await standing()).status, 'approved');
  assert.equal((await revoke(next.keyId)).status, 200);
  // Revoking the same key twice succeeds both times, so a repeated click is harmless.
  assert.equal((await revoke(next.keyId)).status, 200);
  assert.equal((await standing()).status, 'revoked');
  // With both keys revoked there is none left to issue a token from.
  assert.equal((await token(approver)).body.error, 'app_key_not_found');
});

test('what was approved stays, whatever is approved after it', async (t) => {
  const { market, developer, approver, file, decide } = await startDataMarket(t);
  const kinds = ['runStatus', 'level', 'fault'];
  // Three requests for one app are pending together, since each asks for a different domain. They
  // can be filed at the same time without being taken for one another.
  const filed = await Promise.all(
    kinds.map((kind) => file('pump-a', { dataScopes: [{ ...PUMPS, dataDomains: [kind] }] })),
  );
  // `fault` is approved alone, then `runStatus` and `level` at the same moment. Every approval has
  // to carry over what was granted before it; if the last two both started from the same older
  // grant, the later key would lack one of the three domains.
  await decide(filed[2]!.id, 'approve');
  await Promise.all(filed.slice(0, 2).map(({ id }) => decide(id, 'approve')));
  // Reads the domains of the key that is current for the app, sorted, because the order in which
  // the two approvals finish isn't fixed.
  const opened = async () => {
    const { body } = await market.get(`${API}/dev/apps/pump-a/data-key`, developer);
    return body.key.dataScopes.flatMap(({ dataDomains }: DataScope) => dataDomains).sort();
  };
  assert.deepEqual(await opened(), kinds.toSorted());

  // Another developer's app may have the same id.
  const stranger = await developerOf(market, 'other@example.com');
  const theirs = await market.send('POST', `${API}/app-key-requests`, asked('pump-a'), stranger);
  const { body } = await market.send('POST', `${API}/app-key-requests/${theirs.body.request.id}/approve`, {}, approver);
  // The stranger's grant holds the requested scope alone. If the app id by itself decided what is
  // carried over, the other developer's three scopes would turn up here.
  assert.deepEqual(body.request.grant.dataScopes, [PUMPS]);
});

test('an approver reads all that the next key opens, whoever gave it to the app, and prolongs nothing unseen', async (t) => {
  const { market, data, approver, file, decide } = await startDataMarket(t);
  // `terms` is spread last, so a call can replace the app id, as the one for `client` below does.
  const issue = (terms: object) => data.send('POST', '/data/v1/keys', { appId: 'pump-a', ...terms }, dataAdmin);
  const control = { ...PUMPS, dataDomains: ['control'], access: 'write' };
  // Filed first but for seven days and with write access, so that it can be approved while the
  // plain read request below is still waiting.
  const writing = await file('pump-a', { dataScopes: [control], writePurpose: '启停一号泵，由值班员确认', days: 7 });
  const { id } = await file('pump-a');
  // Returns what the approver is told the next key would carry over besides the scopes asked for.
  const kept = async (request = id) => {
    const { body } = await market.get(`${API}/app-key-requests?status=pending`, approver);
    return body.requests.find((one: { id: string }) => one.id === request).kept;
  };
  // Nothing has been approved yet, so there is nothing to carry over and the field is missing.
  assert.equal(await kept(), undefined);
  const { grant } = (await decide(writing.id, 'approve')).body.request;
  // Approving the write request changes what the other pending request would open: it would now
  // bring `control` along too, and the approver sees this with the date on which that grant ends.
  assert.deepEqual(await kept(), { dataScopes: [control], expiresAt: grant.expiresAt });
  const renewed = await file('pump-a', { dataScopes: [control], writePurpose: '启停一号泵，由值班员确认' });
  // This request asks for `control` itself, so nothing is kept beyond it, but the end of the
  // present grant is still shown.
  assert.deepEqual(await kept(renewed.id), { dataScopes: [], expiresAt: grant.expiresAt });
  // The approver sends back the kept scopes as they saw them. An empty list no longer matches,
  // because `control` would be carried over, and so the approval is refused instead of prolonging
  // something unseen.
  const late = await decide(id, 'approve', { kept: [] });
  assert.deepEqual([late.status, late.body.error], [409, 'request_changed']);

  // What an administrator takes from the app doesn't come back, and what somebody else gives it stays.
  await issue({ dataScopes: [{ dataDomains: ['attributes'], access: '*' }] });
  const wish = { system: 'BAS', category: 'fault', purpose: '告警' };
  const asker = {
    'x-data-api-key': (await issue({ appId: 'client', kind: 'dev' })).body.data.key,
    'x-user-email': 'li@x',
  };
  const asked = await data.send('POST', '/data/v1/requests', { appId: 'pump-a', ...wish }, asker);
  // The second way around the market: a user's request for this app, approved at the data service
  // itself.
  await data.send('POST', `/data/v1/requests/${asked.body.data.id}/approve`, {}, dataAdmin);
  // The same two grants as the market reports them: a missing system or device type has become
  // `*`, access `*` has become `write`, and the category `fault` has become a read scope for that
  // domain. `control` is gone, as the newer key left it out.
  const given = [
    { system: '*', deviceType: '*', dataDomains: ['attributes'], access: 'write' },
    { system: 'BAS', deviceType: '*', dataDomains: ['fault'], access: 'read' },
  ];
  assert.deepEqual(await kept(), { dataScopes: given, expiresAt: null });
  // Sending back exactly the list that was shown lets the approval through. The new grant then
  // holds the requested scope first and the kept ones after it.
  const approved = await decide(id, 'approve', { kept: given });
  assert.deepEqual(approved.body.request.grant.dataScopes, [PUMPS, ...given]);
});

test('once the term of a later key is over, an earlier one opens nothing, and everybody says so', async (t) => {
  const { market, data, developer, file, decide } = await startDataMarket(t);
  const { keyId, request } = (await decide((await file('pump-a')).id, 'approve')).body;
  const ledger = path.join(data.folder, 'var/dataauth/grants.jsonl');
  const expiresAt = new Date(Date.now() - 1000).toISOString();
  // The ledger holds a single line at this point, which is why the whole file can be parsed as one
  // JSON value. Appending a copy that ended a second ago brings the term to its end without
  // waiting for it.
  fs.appendFileSync(ledger, `${JSON.stringify({ ...JSON.parse(fs.readFileSync(ledger, 'utf8')), expiresAt })}\n`);
  const { status, grant, key } = (await market.get(`${API}/dev/apps/pump-a/data-key`, developer)).body;
  // No grant is left, yet the key is still described with its scopes, so the developer can see
  // what has run out.
  assert.deepEqual([status, grant, key.keyId, key.expiresAt], ['expired', null, keyId, expiresAt]);
  assert.deepEqual(key.dataScopes, request.dataScopes);
  // The key can still be revealed, and the data service still knows it, but reading with it is
  // refused with a message that asks for a new request.
  const { body } = await market.get(`${API}/app-keys/${keyId}/reveal`, admin);
  const asker = { 'x-data-api-key': body.key };
  const read = await data.send('POST', '/data/v1/capabilities/device.list/invoke', {}, asker);
  assert.deepEqual([read.status, read.body.message], [403, '应用的数据授权已经到期或被收回，请重新申请']);
});

test('a key that is revoked at the data service counts as revoked here too, and an earlier one goes on', async (t) => {
  const { market, data, developer, file, decide } = await startDataMarket(t);
  const approve = async (changed?: object) =>
    (await decide((await file('pump-a', changed)).id, 'approve')).body.keyId as string;
  // The two approvals run one after the other, so `keys[1]` is surely the later key. The changed
  // days set its request apart from the first.
  const keys = [await approve(), await approve({ days: 7 })];
  // Revokes at the data service directly, so the market isn't told. It returns the service's own
  // time, which the market's list has to show.
  const revoke = async (keyId: string) =>
    (await data.send('POST', `/data/v1/keys/${keyId}/revoke`, {}, dataAdmin)).body.data.revokedAt;
  const standing = async () => {
    const { status, keyId } = (await market.get(`${API}/dev/apps/pump-a/data-key`, developer)).body;
    return [status, keyId];
  };
  const listed = async (status: string) => {
    const { body } = await market.get(`${API}/app-keys?appId=pump-a&status=${status}`, admin);
    return body.keys.map((key: { keyId: string; revokedAt: string | null }) => [key.keyId, key.revokedAt]);
  };
  // The later key goes first. The earlier one must then become the app's current key again.
  const first = [keys[1], await revoke(keys[1]!)];
  assert.deepEqual([await listed('active'), await listed('revoked')], [[[keys[0], null]], [first]]);
  assert.deepEqual(await standing(), ['approved', keys[0]]);
  // A third key comes and goes in the same way, and the standing falls back to `keys[0]` once
  // more.
  const next = await approve();
  const second = [next, await revoke(next)];
  assert.deepEqual(await standing(), ['approved', keys[0]]);
  // The newest key stands first in the list.
  assert.deepEqual(await listed('revoked'), [second, first]);
  // With the last active key gone there is nothing to fall back to, and the standing turns to
  // `revoked`.
  await revoke(keys[0]!);
  assert.equal((await standing())[0], 'revoked');
});

test('an administrator issues a key, sees it again and finds all that were issued', async (t) => {
  const { market, data, keysAtData } = await startDataMarket(t);
  // The kind is given in capitals and comes back in lower case.
  const terms = { appId: 'pump-a', kind: 'SYSTEM', label: '总表', dataScopes: [PUMPS], ttlDays: 30 };
  const issued = await market.send('POST', `${API}/app-keys`, terms, admin);
  const { keyId, plaintextKey, key } = issued.body;
  assert.deepEqual([issued.status, key.kind, key.status, key.vaulted], [201, 'system', 'active', true]);
  // The mask shows the first 14 and the last 4 characters of the key.
  assert.equal(key.mask, `${plaintextKey.slice(0, 14)}…${plaintextKey.slice(-4)}`);
  // 86,400,000 milliseconds are one day. Rounding absorbs the moment that passes between issuing
  // and checking.
  assert.equal(Math.round((Date.parse(key.expiresAt) - Date.now()) / 86_400_000), 30);
  // Both files must be readable and writable by their owner alone, and neither may hold the key in
  // plain text. The mask `0o777` drops the file type bits from the mode, leaving the permissions
  // to compare.
  for (const name of ['appkeys.json', 'appkey-secret']) {
    const file = path.join(market.dataRoot, name);
    assert.equal(fs.statSync(file).mode & 0o777, 0o600);
    assert.ok(!fs.readFileSync(file, 'utf8').includes(plaintextKey));
  }
  assert.ok(!market.output.join('\n').includes(plaintextKey));

  // After a restart the key can't come from memory, so this shows that it is recovered from what
  // was stored. `no-store` keeps the reply out of caches.
  const restarted = await market.restart();
  const reveal = await restarted.get(`${API}/app-keys/${keyId}/reveal`, admin);
  assert.deepEqual([reveal.body.key, reveal.headers.get('cache-control')], [plaintextKey, 'no-store']);

  const elsewhere = { appId: 'pump-b', dataScopes: [PUMPS] };
  // Issued at the data service without the market, so the market lists this key but has no
  // plaintext for it: `vaulted` is false.
  const other = (await data.send('POST', '/data/v1/keys', elsewhere, dataAdmin)).body.data.keyId;
  const list = async (query = '') => {
    const { body } = await restarted.get(`${API}/app-keys${query}`, admin);
    const keys = body.keys.map((one: { keyId: string; vaulted: boolean }) => [one.keyId, one.vaulted]);
    // The marker at the end makes a partial list differ from a full one in the comparisons below.
    return body.incomplete ? [...keys, 'incomplete'] : keys;
  };
  assert.deepEqual(await list(), [
    [other, false],
    [keyId, true],
  ]);
  assert.deepEqual(await list('?kind=system'), [[keyId, true]]);
  // The market can also revoke a key that it didn't issue.
  assert.equal((await restarted.send('POST', `${API}/app-keys/${other}/revoke`, {}, admin)).status, 200);
  assert.equal((await keysAtData('pump-b'))[0]!.status, 'revoked');

  // Without the data service the list shrinks to the market's own key and says that it is
  // incomplete. Revoking is refused, since it has to take effect at the data service, while
  // revealing needs just the market's store.
  await data.kill();
  assert.deepEqual(await list(), [[keyId, true], 'incomplete']);
  const refused = await restarted.send('POST', `${API}/app-keys/${keyId}/revoke`, {}, admin);
  assert.deepEqual([refused.status, refused.body.error], [502, 'data_unreachable']);
  assert.equal((await restarted.get(`${API}/app-keys/${keyId}/reveal`, admin)).status, 200);
});

test('each refusal says why', async (t) => {
  const { market, developer, approver, file, decide } = await startDataMarket(t);
  const stranger = await developerOf(market, 'other@example.com');
  const { body: me } = await market.get(`${API}/dev/me`, developer);
  const owned = newVersion({ appId: 'pump-a', ownerId: me.dev.id });
  // A stored package makes the developer the owner of `pump-a`. That is what turns the stranger
  // away with `not_owner` below; without a package, another developer may ask for the same id.
  await putArtifact(market.dataRoot, owned, Buffer.from('package'));
  const request = await file('pump-a');
  const write = { dataScopes: [{ ...PUMPS, dataDomains: ['control'] }] };
  const keys = `${API}/app-keys`;
  const requests = `${API}/app-key-requests`;
  // A case holds method, address, body, headers, expected status and expected error. The short
  // purpose has 8 characters between spaces, 12 in all, and is still too short, so padding doesn't
  // help. The long one is 299 characters and two spaces, 301 in all. Other cases sit just outside
  // a rule: 101 scopes, 3651 days, one and a half days, a contact made of a space.
  const cases: [string, string, object | undefined, Record<string, string>, number, string][] = [
    ['POST', requests, asked('Pump'), {}, 400, 'bad_app_id'],
    ['POST', requests, asked('pump-a'), {}, 401, 'unauthorized'],
    ['POST', requests, asked('pump-a'), admin, 403, 'dev_required'],
    ['POST', requests, asked('pump-a'), stranger, 403, 'not_owner'],
    ['POST', requests, asked('pump-a', { dataScopes: [] }), developer, 400, 'dataScopes_required'],
    ['POST', requests, asked('pump-a', { dataScopes: Array(101).fill(PUMPS) }), developer, 400, 'too_many_scopes'],
    ['POST', requests, asked('pump-a', { dataScopes: [{ system: 'BAS' }] }), developer, 400, 'bad_data_scopes'],
    ['POST', requests, asked('pump-a', { purpose: '  看看水泵的水位啊  ' }), developer, 400, 'purpose_too_short'],
    ['POST', requests, asked('pump-a', { purpose: '看'.repeat(299).padEnd(301) }), developer, 400, 'purpose_too_long'],
    ['POST', requests, asked('pump-a', write), developer, 400, 'write_purpose_required'],
    ['POST', requests, asked('pump-a', { days: 1.5 }), developer, 400, 'bad_days'],
    ['POST', requests, asked('pump-a', { days: 3651 }), developer, 400, 'bad_days'],
    ['POST', requests, asked('pump-a', { contact: ' ' }), developer, 400, 'contact_required'],
    ['GET', `${requests}/mine`, undefined, admin, 403, 'dev_required'],
    ['GET', requests, undefined, {}, 401, 'login_required'],
    ['GET', requests, undefined, (await market.person('user@example.com')).headers, 403, 'data_forbidden'],
    ['POST', `${requests}/${request.id}/withdraw`, {}, stranger, 403, 'not_owner'],
    ['POST', `${requests}/constructor/approve`, {}, approver, 404, 'request_not_found'],
    ['POST', `${requests}/${request.id}/reject`, { reason: '否' }, approver, 400, 'reason_required'],
    ['GET', `${API}/dev/apps/pump-a/data-key`, undefined, stranger, 403, 'not_owner'],
    ['GET', keys, undefined, developer, 403, 'admin_required'],
    ['POST', keys, { appId: 'pump-a', kind: 'dev' }, admin, 400, 'bad_kind'],
    ['POST', keys, { appId: 'pump-a' }, admin, 400, 'dataScopes_required'],
    ['GET', `${keys}/k_none/reveal`, undefined, admin, 404, 'key_not_found'],
    ['POST', `${keys}/k_none/revoke`, {}, admin, 404, 'key_not_found'],
    ['POST', `${API}/apps/pump-a/data-token`, {}, {}, 401, 'unauthorized'],
    ['POST', `${API}/apps/pump-a/data-token`, {}, admin, 404, 'app_key_not_found'],
    ['POST', `${API}/apps/pump-a/data-token`, { keyId: 'k_none' }, admin, 403, 'key_not_found'],
    ['GET', `${API}/data/base-key`, undefined, admin, 401, 'unauthorized'],
    ['GET', `${API}/data/base-key`, undefined, approver, 502, 'data_key_failed'],
    ['POST', `${API}/data-requests/none/reject`, { reason: '否' }, approver, 400, 'reason_required'],
    ['POST', `${API}/data-requests/none/approve`, undefined, developer, 401, 'login_required'],
  ];
  // The cases run one after another against the same market, and none may change anything: the
  // request filed above has to be still pending afterwards. The third argument of the comparison
  // names the case that failed.
  for (const [method, place, body, headers, status, error] of cases) {
    const reply = await market.send(method, place, body, headers);
    assert.deepEqual([reply.status, reply.body.error], [status, error], `${method} ${place} ${JSON.stringify(body)}`);
    assert.ok(reply.body.message);
  }
  // The refused withdrawal and the refused rejection have left the request open, so a proper
  // reason now decides it, and the developer gets to read that reason.
  assert.equal((await decide(request.id, 'reject', { reason: '用途不明' })).body.request.reason, '用途不明');
  const standing = await market.get(`${API}/dev/apps/pump-a/data-key`, developer);
  assert.deepEqual([standing.body.status, standing.body.request.reason], ['rejected', '用途不明']);
  // The owner may withdraw, but not after a decision: the answer is 409 where the stranger got
  // 403.
  const late = await market.send('POST', `${requests}/${request.id}/withdraw`, {}, developer);
  assert.deepEqual([late.status, late.body.error], [409, 'request_not_pending']);
});
