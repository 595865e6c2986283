/*
 * Runs the review gates as a whole through runGates and picks out single checks by their id,
 * comparing verdicts and exact wording. Versions are built from one sound manifest with a few
 * fields changed, and the catalogues are real files in temporary folders. Local servers stand in
 * for the data service and the catalogue, and fetch is mocked for one redirect. The details are
 * compared as text, so changing a message in a gate means changing it here as well.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { buildZip } from '#artifact';
import type { VersionMeta } from '#contracts/market-apps';
import { newVersion } from '#tests/market/versions';
import { serve, tempDir } from '#tests/support';
import { backendUrlKind, runGates, summarize } from '../../review.ts';
import { readSettings } from '../../settings.ts';

const PUMPS = { system: 'BAS', deviceType: 'pump', dataDomains: ['level'] };
/**
 * Passes the content and data gates as it stands, so each case below needs to state only what it
 * changes.
 */
const sound = { name: '水泵', description: '水位', author: 'A', requestedScopes: [PUMPS] };

/** Looks things up in a folder of the test's own: its capabilities, and what `pump-a` was granted. */
function catalogues(t: TestContext, grants: object[] = [{ dataScopes: [PUMPS] }], env: Record<string, string> = {}) {
  const folder = tempDir(t);
  const file = path.join(folder, 'capabilities.json');
  // One entry is an object with an id and the other a bare string; approvedCapabilities takes both
  // forms.
  fs.writeFileSync(file, JSON.stringify({ capabilities: [{ id: 'device.list' }, 'pump.start'] }));
  // The grant is spread last, so a case can replace the status, as the revoked one does.
  const lines = grants.map((grant) => JSON.stringify({ appId: 'pump-a', status: 'active', ...grant }));
  // The first line isn't JSON. Cases that expect a grant hold only if reading passes over it,
  // because an error in readGrants would leave no grants at all.
  fs.writeFileSync(path.join(folder, 'grants.jsonl'), `${['damaged', ...lines].join('\n')}\n`);
  return readSettings({ CAPABILITY_FILE: file, DATA_AUTH_DIR: folder, ...env }).review;
}

/**
 * The digest comes to 64 hex digits, the length of a SHA-256. `more` is for fields of the version
 * itself, outside the manifest.
 */
const version = (manifest: Record<string, unknown>, more: Partial<VersionMeta> = {}) =>
  newVersion({
    manifest: { ...sound, ...manifest },
    trusted: true,
    signature: 'ed25519',
    sha256: 'ab'.repeat(32),
    ...more,
  });

test('each gate says what it found', async (t) => {
  const found = catalogues(t);
  const any = catalogues(t, [{ dataScopes: [{ dataDomains: ['*'] }] }]);
  // Both lines are for the same app and the later one counts, so the earlier active grant no
  // longer helps.
  const revoked = catalogues(t, [{ dataScopes: [PUMPS] }, { dataScopes: [PUMPS], status: 'revoked' }]);
  // Without a file there is no catalogue, which must give null for a person to confirm, not a
  // failure.
  const unknown = { ...found, capabilityFiles: [] };
  // Lists are multiplied out: one system and two device types make two groups. The usual grant
  // covers the pump but not the fan, which is the one reported.
  const wide = { systems: 'BAS', deviceTypes: ['pump', 'fan'] };
  // A requested `*` passes in the first row although the capability file doesn't list it. Further
  // down, null scopes count as undeclared and pass under an existing grant, while an empty list
  // without a valid grant fails.
  for (const [where, meta, id, ok, detail] of [
    [
      found,
      version({ requestedCapabilities: ['*', 'pump.start'] }),
      'capability_scope',
      true,
      '声明 2 个，均在能力目录内',
    ],
    [found, version({ requestedCapabilities: ['a', 'b'] }), 'capability_scope', false, '未批准能力：a, b'],
    [unknown, version({}), 'capability_scope', null, '能力目录不可用（跳过，需人工确认）'],
    [found, version({}), 'data_scope', true, '声明 1 组，全部在授权范围内'],
    [found, version({ requestedScopes: wide }), 'data_scope', false, '超出授权：BAS/fan[*]'],
    [any, version({ requestedScopes: wide }), 'data_scope', true, '声明 2 组，全部在授权范围内'],
    [found, version({ requestedScopes: null }), 'data_scope', true, '应用未声明数据范围，按授权表放行'],
    [
      revoked,
      version({ requestedScopes: [] }),
      'data_scope',
      false,
      '应用既未声明数据范围，也没有数据授权（先走数据授权）',
    ],
    [found, version({}), 'signature', true, 'sha256 abababababababab…'],
    [
      found,
      version({}, { signedBy: 'market', signatureFingerprint: '0123456789' }),
      'signature',
      true,
      '平台代签 · Ed25519 指纹 01234567… · sha256 abababababababab…',
    ],
    [found, version({ name: '', author: '' }), 'content', false, '缺少字段：name, author'],
    [found, version({ description: '待填' }), 'content', false, '含占位字样：待填'],
    [found, version({}), 'backend', true, '非 CS 应用，不适用'],
  ] as const) {
    const check = (await runGates(where, meta)).find((one) => one.id === id);
    assert.deepEqual([check?.ok, check?.detail], [ok, detail]);
  }
});

test('a version whose package a virus scanner took away is not published', async (t) => {
  const file = path.join(tempDir(t), 'a.vapp');
  const passes = async () => summarize(await runGates(catalogues(t), version({}), { artifactFile: file })).pass;
  assert.equal(await passes(), false);
  // An empty file is enough here: the app isn't a client-server one, so its package isn't searched
  // for pages.
  fs.writeFileSync(file, '');
  assert.equal(await passes(), true);
});

test('a data service that can’t say what an app may read is named, and nothing is taken for granted', async (t) => {
  const url = await serve(t, (_req, res) => res.writeHead(403).end('{"code":403,"reason":"forbidden"}'));
  // With a service address set, the local grants file isn't consulted, and the refusal has to show
  // up as the source's own check.
  const checks = await runGates(catalogues(t, [], { DATA_GRANTS_URL: `${url}//` }), version({}));
  const source = checks.find(({ id }) => id === 'grants_source');
  assert.equal(source?.detail, '授权台账不可达（data-service）：forbidden');
  const { hard, failed } = summarize(checks);
  // Two checks fail, but only data_scope is a hard one. No answer leaves the app without any
  // granted scope, so the one it declares isn't covered.
  assert.deepEqual([hard.map(({ id }) => id), failed.length], [['data_scope'], 2]);
});

test('a back end is asked where it can be, and never fails a version', async (t) => {
  for (const [address, kind] of [
    [' ', 'empty'],
    ['pump', 'not-http'],
    ['ftp://a.cn/', 'not-http'],
    ['http://127.0.0.1/Example', 'placeholder'],
    ['http://[::1]:80/', 'loopback'],
    ['http://a.localhost/', 'loopback'],
    ['http://localhost.:8091/', 'loopback'],
    ['http://[::]/', 'loopback'],
    ['http://172.20.1.1/', 'private'],
    ['http://pumps.internal./', 'private'],
    ['http://169.254.169.254/latest', 'private'],
    ['http://[::ffff:127.0.0.1]/', 'private'],
    ['http://[fd00::1]/', 'private'],
    ['http://172.32.1.1/', 'ok'],
    ['https://pumps.cn/health', 'ok'],
  ] as const) {
    assert.equal(backendUrlKind(address), kind, address);
  }
  const found = catalogues(t);
  // Only the row with `pumps.invalid` gets as far as a request, and that reserved ending isn't
  // supposed to resolve. The others are settled earlier by the mode, the missing address or
  // `probe: false`.
  for (const [backend, probe, ok, requiresAck, detail] of [
    [{ mode: 'NONE' }, true, true, undefined, /^无自有后台/],
    [{ mode: 'foo', healthUrl: 'https://pumps.cn' }, true, null, true, /^上架资料里的后台方式/],
    [{ healthUrl: 'https://pumps.cn' }, false, null, undefined, /^本次没有重跑后台探测（地址：https:\/\/pumps.cn）/],
    [{ healthUrl: 'http://pumps.invalid/' }, true, null, true, /^后台暂时连不上.*（原始提示：.+）$/],
    [undefined, true, null, true, /^后台地址不是网页地址.*（地址：）$/],
  ] as const) {
    const checks = await runGates(found, version({ type: 'cs', backend }), { probe });
    const check = checks.find(({ id }) => id === 'backend')!;
    // Null alone doesn't ask for a confirmation: the row that wasn't probed has no requiresAck.
    assert.deepEqual([check.ok, check.requiresAck], [ok, requiresAck]);
    assert.match(check.detail, detail);
  }

  // it sends whoever follows to an address of the market's own network, which answers
  t.mock.method(globalThis, 'fetch', async (_address: string, { redirect }: RequestInit) =>
    redirect === 'manual' ? new Response(null, { status: 302 }) : new Response('inside'),
  );
  const sent = await runGates(found, version({ type: 'cs', backend: { healthUrl: 'https://pumps.cn' } }));
  // Had the redirect been followed, the mock would have answered 200 and the check would have
  // passed. Seeing 302 proves that `redirect: 'manual'` was sent, and that probing is on when no
  // option is given.
  assert.match(sent.find(({ id }) => id === 'backend')!.detail, /（原始提示：HTTP 302）$/);
});

test('a client-server app of pages brings its back end', async (t) => {
  const found = catalogues(t);
  const file = path.join(tempDir(t), 'a.vapp');
  // `b.HTM` counts as a page whatever its case, and the folder `b/` isn't counted among the files.
  for (const [names, entry, ok, detail] of [
    [['back/a.mjs', 'a.html', 'b.HTM'], '/back\\a.mjs', true, '后端入口 back/a.mjs；页面 2 个（a.html、b.HTM）'],
    [
      ['index.html'],
      '',
      false,
      /^CS 应用结构不完整：没声明 backend.entry；页面只有 1 个，需要 ≥2 个且能互跳。.*cs_backend_missing/,
    ],
    [['a.html', 'b.html'], 'a.mjs', false, /包内找不到 backend.entry 指向的文件（a.mjs）。/],
    [['a.html', 'b.html'], 'a.exe', false, /backend.entry 不是可执行脚本（a.exe）。/],
    [['a.exe', 'b/'], '', true, '原生交付物（1 个文件，无 HTML 页面），结构关不适用'],
    [null, '', false, '制品读不出来，无法确认 CS 结构：zip_no_eocd'],
  ] as const) {
    // Each row overwrites the same file; null writes plain text, which can't be opened as a zip.
    fs.writeFileSync(file, names ? buildZip(names.map((name) => ({ name, data: Buffer.alloc(0) }))) : 'no archive');
    // Mode 'none' settles the backend gate without a request. The structure gate doesn't look at
    // the mode and still wants an entry.
    const meta = version({ type: 'cs', backend: { entry, mode: 'none' } });
    const check = (await runGates(found, meta, { artifactFile: file })).find(({ id }) => id === 'cs_structure')!;
    assert.equal(check.ok, ok);
    if (typeof detail === 'string') assert.equal(check.detail, detail);
    else assert.match(check.detail, detail);
  }
});

test('a connector speaks to a known system and says why it writes', async (t) => {
  const url = await serve(t, (_req, res) => res.end('{"data":{"rows":[{"code":"BAS"},{"code":"FAS"}]}}'));
  const known = catalogues(t, undefined, { CATALOG_BASE: url });
  // Nothing is expected to listen on port 1, so the lookup fails quickly and knownSystems gives
  // null.
  const offline = catalogues(t, undefined, { CATALOG_BASE: 'http://127.0.0.1:1' });
  // This catalogue answers but says it can't see the systems. Its empty list must not be taken at
  // face value, or system X would be reported missing.
  const blindUrl = await serve(t, (_req, res) => res.end('{"data":{"available":false,"rows":[]}}'));
  const blind = catalogues(t, undefined, { CATALOG_BASE: blindUrl });
  const read = { id: 'level', access: 'read' };
  const write = { id: 'start', access: 'write' };
  const protocol = { type: 'modbus' };
  // An unreachable catalogue excuses only the system: the third row still fails for its
  // unexplained write.
  for (const [where, manifest, ok, detail] of [
    [known, {}, false, '未声明 protocol.type'],
    [known, { protocol }, false, '未声明 dataDomains'],
    [offline, { protocol, dataDomains: [read, write] }, false, '写域缺少理由：start'],
    [
      known,
      { protocol, system: 'BAS', dataDomains: [read, { ...write, reason: '启停' }] },
      true,
      '协议 modbus，数据域 2 个（写 1 个，均带理由）；系统 BAS 在目录内',
    ],
    [
      known,
      { protocol, system: 'X', dataDomains: [read] },
      false,
      '协议 modbus，数据域 1 个（写 0 个，均带理由）；系统 X 不在目录（现有 2 个：BAS,FAS…）',
    ],
    [
      offline,
      { protocol, system: 'X', dataDomains: [read] },
      true,
      '协议 modbus，数据域 1 个（写 0 个，均带理由）；目录不可达，跳过系统存在性校验',
    ],
    [
      blind,
      { protocol, system: 'X', dataDomains: [read] },
      true,
      '协议 modbus，数据域 1 个（写 0 个，均带理由）；目录不可达，跳过系统存在性校验',
    ],
  ] as const) {
    // Takes the last check, so for this kind of version the connector gate has to come at the end;
    // the id compared below confirms it.
    const check = (await runGates(where, version(manifest, { kind: 'connector' }))).at(-1)!;
    assert.deepEqual([check.id, check.ok, check.detail], ['connector', ok, detail]);
  }
});
