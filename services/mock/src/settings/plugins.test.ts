/*
 * Drives the plugin list, the reply modes and the plugin market over HTTP through a running
 * gateway, and looks at the install folder where a reply alone would not prove the result. A test
 * starts its own gateway; those about the market also start an upstream that serves what
 * `publisher` has signed. Within a test the requests build on one another: accounts, switches,
 * installed versions and the cached catalogue carry over, so their order is part of what is
 * checked.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { readLines, replaceJson } from '#common';
import { createPublisher } from '#tests/doubles/publisher';
import { startUpstream } from '#tests/doubles/upstream';
import { startGateway, type TestGateway } from '#tests/gateway';

type Row = { id: string; enabled: boolean; reason: string };
type Headers = Record<string, string>;

/**
 * One signer serves the whole file. `startMarket` gives its trust key to the gateway, so a package
 * or catalogue passes only when this object signed it; a second `createPublisher()` stands for a
 * stranger.
 */
const publisher = createPublisher();

/** The first administrator and an operator, each with the headers that sign a request. */
async function signIn(gateway: TestGateway): Promise<{ admin: Headers; operator: Headers }> {
  const login = async (username: string) => {
    const { body } = await gateway.send('POST', '/auth/login', { username, password: 'pass-word' });
    return { 'x-davudov-token': body.data.token };
  };
  // Setup has to come first, because the token of the account it makes signs the request that adds
  // the operator.
  await gateway.send('POST', '/auth/setup', { username: 'chief', password: 'pass-word' });
  const admin = await login('chief');
  await gateway.send('POST', '/auth/users', { username: 'hand', password: 'pass-word' }, admin);
  return { admin, operator: await login('hand') };
}

function auditLines(gateway: TestGateway) {
  return readLines(path.join(gateway.install, 'var', 'plugins', 'audit.jsonl'));
}

test('plugins are listed with what keeps them out, and switched for one account or for all', async (t) => {
  const gateway = await startGateway(t);
  const plugins = path.join(gateway.install, 'plugins');
  // The rival claims the tool `ask_user`, which `ask-user` already provides, so it is kept out for
  // as long as that plugin is on.
  const rival = { id: 'zz-rival', version: '1', kind: 'tool', title: '对手', provides: { tools: ['ask_user'] } };
  fs.mkdirSync(path.join(plugins, 'zz-rival'));
  fs.writeFileSync(path.join(plugins, 'zz-rival', 'manifest.json'), JSON.stringify(rival));
  fs.mkdirSync(path.join(plugins, 'broken'));
  // A lone brace is no JSON, so this folder has to turn up under `errors` and not as a disabled
  // row.
  fs.writeFileSync(path.join(plugins, 'broken', 'manifest.json'), '{');
  const put = (id: string, body: object, headers?: Headers, scope = '') =>
    gateway.send('PUT', `/plugins/${id}${scope}`, body, headers);
  // Boils a listing down to its source, its account and the disabled plugins as `id:reason`. The
  // rival's row, with the reason `tool_conflict:ask_user:ask-user`, becomes the string in `taken`.
  const library = async (headers?: Headers) => {
    const { items, source, account } = (await gateway.get('/plugins', headers)).body.data;
    return [source, account, (items as Row[]).filter((row) => !row.enabled).map(({ id, reason }) => `${id}:${reason}`)];
  };

  const taken = 'zz-rival:tool_conflict:ask_user:ask-user';
  assert.deepEqual(await library(), ['default', null, [taken]]);
  assert.deepEqual((await gateway.get('/plugins')).body.data.errors, [{ id: 'broken', reason: 'manifest_not_json' }]);
  // No account exists yet, and here a global switch is accepted without headers. Moved below
  // `signIn`, this would test something else.
  const first = await put('device-write', { enabled: false, actor: 'settings' }, undefined, '?scope=global');
  assert.deepEqual([first.body.data.scope, first.body.data.plugin.reason], ['global', 'not_enabled']);

  const { admin, operator } = await signIn(gateway);
  // The body claims to be `chief`, but the operator's token signs the request. The audit lines
  // below expect `hand`, so the account outweighs the `actor` that is sent; that field counts only
  // where nobody is signed in, as with `device-write`.
  assert.equal((await put('ask-user', { enabled: false, actor: 'chief' }, operator)).body.data.source, 'user');
  await put('app-tools', { enabled: false, actor: 'settings' }, admin, '?scope=global');
  // The operator's set keeps `device-write` off from the earlier global switch but does not follow
  // `app-tools`, which was switched off for all after the operator's own choice. The rival is
  // missing from the list because `ask-user` is off here and no longer holds the tool.
  assert.deepEqual(await library(operator), ['user', 'hand', ['ask-user:not_enabled', 'device-write:not_enabled']]);
  // Without an account the global set applies: `ask-user` is still on there, so the conflict is
  // back.
  assert.deepEqual(await library(), ['config', null, ['app-tools:not_enabled', 'device-write:not_enabled', taken]]);
  // Timestamps and other fields are dropped, and what remains is compared in the order of writing.
  // Listings leave no line, only the three switches do.
  assert.deepEqual(
    auditLines(gateway).map(({ action, id, actor, source }) => [action, id, actor, source]),
    [
      ['disable', 'device-write', 'settings', 'api:global'],
      ['disable', 'ask-user', 'hand', 'api:user'],
      ['disable', 'app-tools', 'chief', 'api:global'],
    ],
  );

  // Each row holds id, body, scope, status, code and message. All go out as the operator, which is
  // why the global one fails on rights. The text `'true'` is not taken for a boolean, and an
  // unknown id answers 404 with code 4400 here, while reading one plugin gives 4404.
  const refused: [string, object, string, number, number, string][] = [
    ['ask-user', { enabled: 'true' }, '', 400, 4400, 'bad_body'],
    ['ask-user', { enabled: true }, '?scope=global', 403, 4403, 'admin_required'],
    ['nothing', { enabled: true }, '', 404, 4400, 'plugin_not_found'],
    ['Bad_Id', { enabled: true }, '', 400, 4400, 'bad_plugin_id'],
  ];
  for (const [id, body, scope, status, code, message] of refused) {
    const reply = await put(id, body, operator, scope);
    assert.deepEqual([reply.status, reply.body.code, reply.body.message], [status, code, message]);
  }
});

test('one plugin in detail, and the reply modes', async (t) => {
  const gateway = await startGateway(t);
  const { plugin } = (await gateway.get('/plugins/device-read')).body.data;
  assert.deepEqual([plugin.enabled, plugin.source, plugin.detail.runtime.mcp], [true, 'default', 'mcp/server']);
  // The whole reply is compared, so an extra field beside `code` and `message` would fail too.
  assert.deepEqual(await gateway.get('/plugins/none'), {
    status: 404,
    body: { code: 4404, message: 'plugin_not_found' },
  });
  const { default: usual, modes } = (await gateway.get('/chat/modes')).body.data;
  assert.deepEqual(
    [usual, modes.map(({ id }: { id: string }) => id)],
    ['standard', ['standard', 'brief', 'plan', 'build']],
  );
  // Index 1 is `brief` by the order checked just above.
  assert.deepEqual(modes[1], {
    id: 'brief',
    label: '极简',
    desc: '三行以内，只给结论和一个动作',
    budget: 80,
    maxLines: 3,
  });
});

async function startMarket(t: TestContext) {
  const server = await startUpstream(t);
  const gateway = await startGateway(t, {
    PLUGIN_MARKET_BASE: server.url,
    PLUGIN_MARKET_HOSTS: 'packages.example, 127.0.0.1',
    PLUGIN_TRUST_PUB: publisher.trustKey,
  });
  const { admin, operator } = await signIn(gateway);
  // Signs as the administrator unless told otherwise. Passing `undefined` as headers also brings
  // in that default, so an unsigned request needs `{}`.
  const ask = async (method: string, what: string, body?: object, headers: Headers = admin) => {
    const reply = await gateway.send(method, `/plugin-market/${what}`, body, headers);
    // The body is spread beside the status, which lets tests read `code`, `message`, `data` and
    // `detail` from one level.
    return { status: reply.status, ...reply.body };
  };
  return { server, gateway, admin, operator, ask };
}

test('an administrator installs, updates and removes plugins of the signed catalogue', async (t) => {
  const { server, gateway, admin, operator, ask } = await startMarket(t);
  // The newest version stands in the middle, so an update that took the first or the last offer
  // would not arrive at 1.2.
  const offers = ['1.0', '1.2', '1.1'].map((version) => publisher.offer(server, 'pumps', version));
  publisher.publish(server, offers);
  // Reading the catalogue is open to the operator. Being the first read, it cannot come from the
  // cache.
  const view = (await ask('GET', 'index', undefined, operator)).data;
  assert.deepEqual(
    [view.updatedAt, view.cached, view.source, view.available.length],
    ['2027-03-01', false, server.url, 3],
  );
  assert.equal(view.installed['reply-modes'], '1.0.0');

  assert.equal((await ask('POST', 'install', { id: 'pumps', version: '0.9' })).detail, '版本 0.9 不在目录里');
  const installed = (await ask('POST', 'install', { id: 'pumps', version: '1.0' })).data;
  // The digest depends on the packed bytes, so it is overwritten before the comparison and the
  // other fields can be matched exactly.
  assert.deepEqual(
    { ...installed, sha256: '' },
    { id: 'pumps', version: '1.0', sha256: '', updated: false, audit: true },
  );
  // These headers go straight to the gateway and not through `ask`, so `undefined` really is a
  // visitor without an account. The new plugin is on for both.
  for (const headers of [admin, undefined]) {
    const { items } = (await gateway.get('/plugins', headers)).body.data;
    assert.equal(items.find(({ id }: Row) => id === 'pumps').enabled, true);
  }
  assert.deepEqual((await ask('POST', 'update/pumps')).data, {
    id: 'pumps',
    version: '1.2',
    previous: '1.0',
    updated: true,
  });
  // With 1.2 installed nothing newer is left, and the conflict names both versions for the page.
  const again = await ask('POST', 'update/pumps');
  assert.deepEqual(
    [again.status, again.code, again.message, again.data],
    [409, 4409, 'already_latest', { current: '1.2', latest: '1.2' }],
  );
  assert.deepEqual((await ask('DELETE', 'installed/pumps')).data, { id: 'pumps', version: '1.2', audit: true });
  // The second removal finds nothing, which proves that the first one took effect.
  assert.equal((await ask('DELETE', 'installed/pumps')).status, 404);
});

test('only administrators change plugins, and shipped ones stay', async (t) => {
  const { gateway, operator, ask } = await startMarket(t);
  // The last two name a shipped plugin, and `slice(2)` below relies on that order.
  const requests: [string, string][] = [
    ['POST', 'install'],
    ['POST', 'install-file'],
    ['POST', 'update/ask-user'],
    ['DELETE', 'installed/ask-user'],
  ];
  for (const [method, what] of requests) {
    // The empty object is an unsigned request; `undefined` would sign as the administrator.
    for (const headers of [operator, {}]) {
      const { status, code, message } = await ask(method, what, {}, headers);
      // The bodies are empty and two targets are shipped plugins, yet the answer is about rights:
      // these are checked before anything else.
      assert.deepEqual([status, code, message], [403, 4403, 'admin_required'], what);
    }
  }
  // With the administrator's headers the rights are sufficient, and the next barrier shows.
  for (const [method, what] of requests.slice(2)) {
    const { status, message } = await ask(method, what);
    assert.deepEqual([status, message], [403, 'builtin_protected'], what);
  }
  assert.ok(fs.existsSync(path.join(gateway.install, 'plugins', 'ask-user', 'manifest.json')));
});

test('at the market, the right to manage it is enough, but not for its operators', async (t) => {
  const { gateway } = await startMarket(t);
  // `pumps` is not installed, so `plugin_not_found` means that the right was accepted and the
  // search went ahead. The role `ops` is refused even with the market right `admin`, while `user`
  // with that right passes.
  const cases: [role: string, right: string, message: string][] = [
    ['admin', 'user', 'plugin_not_found'],
    ['user', 'admin', 'plugin_not_found'],
    ['user', 'developer', 'admin_required'],
    ['ops', 'admin', 'admin_required'],
  ];
  for (const [role, right, message] of cases) {
    const user = { name: 'li', role, services: { market: right } };
    // The session is replaced on disk while the gateway runs, and the next request must already go
    // by it.
    replaceJson(path.join(gateway.userData, 'state', 'market-session.json'), { user, token: 'x', at: Date.now() });
    const reply = await gateway.send('DELETE', '/plugin-market/installed/pumps');
    assert.equal(reply.body.message, message, `${role}, ${right}`);
  }
});

test('a plugin that is not what the catalogue promises is not installed', async (t) => {
  const { server, gateway, ask } = await startMarket(t);
  const good = publisher.offer(server, 'pumps', '1.0');
  const other = publisher.offer(server, 'fans', '1.0');
  // Publishes a catalogue that is properly signed but has one entry altered in the given fields.
  // The refusal therefore comes from checking that entry, not from the signature of the index.
  const install = async (change: object) => {
    publisher.publish(server, [{ ...good, ...change }]);
    const { status, message, detail } = await ask('POST', 'install', { id: 'pumps' });
    return [status, message, detail];
  };
  // The host is allowed here and only the scheme is wrong; the next case turns this round.
  assert.deepEqual(await install({ url: 'http://packages.example/a' }), [400, 'bad_url', 'https_required']);
  assert.deepEqual(await install({ url: 'https://else.example/a' }), [400, 'bad_url', 'host_not_allowed:else.example']);
  assert.deepEqual(await install({ sigUrl: 'x' }), [400, 'bad_url', 'bad_url']);
  assert.deepEqual(await install({ url: `${server.url}/none` }), [502, 'market_unavailable', '下载失败：http_404']);
  assert.deepEqual((await install({ sha256: 'ab' })).slice(0, 2), [400, 'sha256_mismatch']);
  // The signature is genuine and from the right publisher, but it belongs to the bytes of `fans`.
  assert.deepEqual((await install({ sigUrl: `${other.url}.sig` })).slice(0, 2), [400, 'signature_invalid']);
  // The package that arrives is `fans`, and the id inside it is held against the one asked for.
  assert.deepEqual(await install({ url: other.url, sha256: '' }), [400, 'id_mismatch', 'fans != pumps']);
  assert.ok(!fs.existsSync(path.join(gateway.install, 'plugins', 'pumps')));

  // Now a stranger signs the catalogue itself. Reading it and installing from it both fail, with
  // different codes, while the list of installed plugins does not need it and still answers.
  createPublisher().publish(server, [good]);
  const closed = { message: 'signature_invalid', detail: 'index.json 验签失败，市场不可用' };
  assert.deepEqual(await ask('GET', 'index'), { status: 502, code: 4402, ...closed });
  assert.deepEqual(await ask('POST', 'install', { id: 'pumps' }), { status: 502, code: 4400, ...closed });
  assert.equal((await ask('GET', 'installed')).data.items.length, 5);
  for (const gone of [{ status: 404 }, { hang: true }] as const) {
    // With the upstream gone or silent, the copy from an earlier read is served and marked as
    // cached.
    server.replies['GET /index.json'] = gone;
    assert.equal((await ask('GET', 'index')).data.cached, true);
  }
});

test('a package brought along as a file passes the same checks', async (t) => {
  const { gateway, ask } = await startMarket(t);
  // Gives id and `updated` on success, status and message on refusal, so one comparison covers
  // both outcomes.
  const send = async (body: object) => {
    const { status, message, data } = await ask('POST', 'install-file', body);
    return data ? [data.id, data.updated] : [status, message];
  };
  const packed = publisher.pack('ask-user', '9.0');
  const dataBase64 = packed.toString('base64');
  const signature = publisher.sign(packed);
  assert.deepEqual(await send({}), [400, 'empty_package']);
  assert.deepEqual(await send({ dataBase64 }), [400, 'signature_required']);
  assert.deepEqual(await send({ dataBase64: '***', signature }), [400, 'bad_zip']);
  assert.deepEqual(await send({ dataBase64, signature: createPublisher().sign(packed) }), [400, 'signature_invalid']);
  // 60 << 20 is 62,914,560 characters, or 47,185,920 bytes once decoded. A body of that size must
  // get as far as the signature check.
  assert.deepEqual(await send({ dataBase64: 'A'.repeat(60 << 20), signature }), [400, 'signature_invalid']);
  assert.deepEqual(await send({ dataBase64, signature, id: 'pumps' }), [400, 'id_mismatch']);
  // The signature is also taken under the name `sigBase64`. Replacing a shipped plugin does not
  // count as an update.
  assert.deepEqual(await send({ dataBase64, sigBase64: signature }), ['ask-user', false]);
  const { items } = (await ask('GET', 'installed')).data;
  const row = items.find(({ id }: Row) => id === 'ask-user');
  assert.deepEqual([row.source, row.version], ['market', '9.0'], 'it takes the place of the shipped one');
  // The folder holds only what the package brought; nothing of the shipped copy may stay beside
  // it.
  assert.deepEqual(fs.readdirSync(path.join(gateway.install, 'plugins', 'ask-user')), ['manifest.json']);
});
