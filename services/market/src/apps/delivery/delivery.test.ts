/*
 * Checks how apps are offered: the action, address, file name and content type that createDelivery
 * gives for an app, the fallbacks of the type table, and when a web app is sent to another origin.
 * The delivery tests store a real package in a temporary folder first, because the name of a
 * Windows download depends on the files inside. The last two tests call plain functions and need
 * no store.
 */
import assert from 'node:assert/strict';
import type { IncomingMessage } from 'node:http';
import { type TestContext, test } from 'node:test';
import type { AppSummary, VersionMeta } from '#contracts/market-apps';
import { newVersion } from '#tests/market/versions';
import { tempDir } from '#tests/support';
import { getApp, putArtifact } from '../../store.ts';
import { buildZip } from '../../zip-write.ts';
import { downloadContentType, typeInfo } from '../types.ts';
import { createDelivery } from './delivery.ts';
import { appAddressElsewhere, originWarning } from './origin.ts';

/** An app with one published version whose package holds these files. */
async function published(t: TestContext, meta: Partial<VersionMeta>, files: string[] = []) {
  // Each packed file has its own name as its content, since the names alone matter here. meta is
  // spread last, so a test can override even the published status.
  const root = tempDir(t);
  const manifest = { type: meta.type };
  const data = buildZip(['manifest.json', ...files].map((name) => ({ name, data: Buffer.from(name) })));
  const version = newVersion({ status: 'published', manifest, ...meta });
  await putArtifact(root, version, data, '', `1.0.0${meta.artifactExt ?? '.vapp'}`);
  return { root, app: (await getApp(root, 'pump-a'))! };
}

test('an app for devices is downloaded as what its package holds', async (t) => {
  const program = { type: 'cs' } as const;
  // A lone .exe is offered as itself, with its extension in small letters, and a signature beside
  // it doesn't count as a second file. With a library next to it, the package goes out as a bundle
  // marked -windows. A raw .zip is the stored file itself and gets no such mark. The Android
  // package holds no APK, yet the name ends in .apk, because packages of that type aren't opened
  // for the offer.
  for (const [meta, files, filename, contentType, label] of [
    [program, ['bin/pump.EXE'], 'pump-a-1.0.0.exe', 'application/octet-stream', '下载 Windows 版'],
    [program, ['pump.exe', 'a.dll'], 'pump-a-1.0.0-windows.zip', 'application/zip', '下载 Windows 版'],
    [program, ['pump.exe', 'pump.exe.sig'], 'pump-a-1.0.0.exe', 'application/octet-stream', '下载 Windows 版'],
    [
      { ...program, artifactFormat: 'raw', artifactExt: '.zip' },
      [],
      'pump-a-1.0.0.zip',
      'application/zip',
      '下载 Windows 版',
    ],
    [{ type: 'android' }, [], 'pump-a-1.0.0.apk', 'application/vnd.android.package-archive', '下载 APK'],
  ] as const) {
    const { root, app } = await published(t, meta, [...files]);
    const delivery = createDelivery({ dataRoot: root, deliveryBase: 'https://apps.example' });
    const { action, runPath, download } = await delivery.deliveryFor(app);
    assert.deepEqual([action, runPath], ['download', null]);
    assert.deepEqual(download, { path: 'https://apps.example/market/get/pump-a', filename, contentType, label });
  }
});

test('a web app runs from the market, published or not', async (t) => {
  // With the status dev the app has no published version. The run address is given all the same,
  // while the harmony copy below keeps its action but has nothing to download.
  const { root, app } = await published(t, { status: 'dev' });
  const delivery = createDelivery({ dataRoot: root, deliveryBase: '' });
  const [row, native] = await delivery.withDelivery([app, { ...app, type: 'harmony' } as AppSummary]);
  // The delivery fields are laid over those of the app, so where both have a field, the values
  // must agree for this to hold.
  assert.deepEqual(row, {
    ...app,
    typeLabel: 'Web 应用',
    platform: 'web',
    action: 'run',
    runPath: '/market/run/pump-a/',
    download: null,
  });
  assert.deepEqual([native?.action, native?.download], ['download', null]);
  assert.deepEqual(await delivery.withDelivery([]), []);
});

test('what has no row of its own counts as a web app and as plain bytes', () => {
  // 'constructor' is a property that plain objects inherit, so a careless table lookup would find
  // a function instead of nothing.
  assert.deepEqual(typeInfo('constructor'), typeInfo('web'));
  assert.deepEqual(typeInfo(undefined), { label: 'Web 应用', platform: 'web' });
  assert.equal(downloadContentType('.APK'), 'application/vnd.android.package-archive');
  assert.equal(downloadContentType('.dmg'), 'application/octet-stream');
});

test('web apps run on an origin of their own where there is one', () => {
  const base = 'https://apps.example:8443/m';
  // A visitor on the market's host is sent on, with the path of the base (/m) and the query kept.
  // In the second case the first forwarded host is already that of the apps, whatever its
  // capitals, so the app is served here. The users policy and an empty base both turn the redirect
  // off.
  for (const [headers, deliveryBase, downloadPolicy, elsewhere] of [
    [{ host: 'market.example' }, base, 'open', `${base}/market/run/pump-a/?x=1`],
    [{ host: '127.0.0.1:8091', 'x-forwarded-host': 'Apps.example:8443, proxy' }, base, 'open', null],
    [{ host: 'market.example' }, base, 'users', null],
    [{ host: 'market.example' }, '', 'open', null],
  ] as const) {
    const req = { headers, url: '/market/run/pump-a/?x=1' } as unknown as IncomingMessage;
    assert.equal(appAddressElsewhere(req, { deliveryBase, downloadPolicy }), elsewhere);
  }
  assert.equal(originWarning({ deliveryBase: base, downloadPolicy: 'open' }), null);
  // Each warning has to name the setting that the operator can change.
  assert.match(originWarning({ deliveryBase: '', downloadPolicy: 'open' })!, /MARKET_DELIVERY_BASE/);
  assert.match(originWarning({ deliveryBase: base, downloadPolicy: 'users' })!, /MARKET_DOWNLOAD_POLICY/);
});
