/*
 * Checks the plain functions behind two tabs of the app drawer: the merging of records into one
 * journal, the choice of an app's own entries, and the summary of its releases. The records are
 * cut down to the fields that matter and cast to their full types, so nothing here needs a market
 * or a page.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AppKeyRecord, AppKeyRequest } from '#contracts/app-keys';
import type { AdminAppDetail } from '#contracts/market-admin';
import type { AppReleaseView, ReleaseStatusView } from '#contracts/market-releases';
import { aboutApp, appEvents } from './tabs/events.ts';
import { pointers, releaseSummary } from './tabs/releases.ts';

type Versions = AdminAppDetail['versions'];

test('what happened to an app stands in one order, wherever it is on record', () => {
  // One key makes two events, its issue on the 2nd and its revocation on the 5th.
  const key = { keyId: 'k1', kind: 'app', createdAt: '2027-01-02', revokedAt: '2027-01-05', revokeReason: '泄露' };
  // A decided request makes two events as well, on the 1st and on the 3rd.
  const request = { id: 'r1', status: 'approved', createdAt: '2027-01-01', decidedAt: '2027-01-03', keyId: 'k1' };
  // The days are scattered over the four sources, so the expected order can't come from joining
  // the lists one after another.
  const events = appEvents({
    audit: [
      { at: '2027-01-04', actor: 'ops', action: 'app.submit', target: 'app:pump@1.0.0', detail: { from: 'dev' } },
    ],
    keys: [key as AppKeyRecord],
    requests: [request as AppKeyRequest],
    versions: [
      { version: '1.0.0', envDeploy: { at: '2027-01-06', ok: true, vmId: 'vm-1' } },
      { version: '1.1.0', envDeploy: { at: '2027-01-08', ok: false, message: '端口被占用' } },
      { version: '1.2.0', envDeploy: { at: '2027-01-07', skipped: true, reason: 'deploy_false' } },
      { version: '1.3.0', envDeploy: null },
    ] as Versions,
  });
  // Newest first, from the 8th down to the 1st: three deployments, two key events, two request
  // events and one journal entry. Version 1.3.0 has no deployment on record and adds nothing.
  assert.deepEqual(
    events.map(({ mark, title, by, detail }) => [mark, title, by, detail]),
    [
      ['reject', '环境部署 1.1.0', '环境台', '端口被占用'],
      ['', '环境部署 1.2.0', '环境台', '未部署：deploy_false'],
      ['approve', '环境部署 1.0.0', 'vm-1', ''],
      ['reject', '吊销 KEY k1', '管理员', '泄露'],
      ['submit', '应用送审 · app:pump@1.0.0', 'ops', '{"from":"dev"}'],
      ['approve', '已通过数据授权 r1', '—', 'keyId k1'],
      ['submit', '签发 KEY k1', '应用 · —', '—'],
      ['submit', '申请数据授权 r1', '—', '—'],
    ],
  );
});

test('an app whose name goes on after another one’s has a journal of its own', () => {
  // The first two belong to `pump`, with and without a version. The others share its beginning, so
  // a mere prefix comparison would let them in.
  const targets = ['app:pump', 'app:pump@1.0.0', 'app:pump-2', 'app:pump-2@1.0.0'];
  const records = targets.map((target) => ({ at: '', actor: '', action: 'app.submit', target }));
  assert.deepEqual(
    aboutApp('pump', records).map(({ target }) => target),
    targets.slice(0, 2),
  );
});

test('what is unknown of a release is not said to be none', () => {
  const none = { version: null, at: null, by: null };
  const online = { version: '1.2.0', releasedAt: null, releasedBy: null };
  const status = { online, trial: { ...none, version: '1.3.0' }, prodEnvCount: 3, driftCount: 1 } as ReleaseStatusView;
  // Each case takes something away: no trial version and no drift drop their parts, an unreachable
  // environment replaces the count of machines, and a missing status gives a sentence of its own.
  const cases: [ReleaseStatusView | null, string][] = [
    [status, '线上 v1.2.0 · 体验版 v1.3.0 · prod 3 台（1 台漂移）'],
    [{ ...status, trial: none, driftCount: 0 }, '线上 v1.2.0 · prod 3 台'],
    [
      { ...status, online: { ...online, version: null }, trial: none, envUnavailable: true },
      '尚无线上版本 · prod 环境暂不可达',
    ],
    [null, '发布状态暂不可用；下方版本与线上指针仍可查看'],
  ];
  for (const [release, text] of cases) assert.equal(releaseSummary(release), text);
  // Null means that the release couldn't be read; a release whose version is null is known to have
  // nothing online.
  assert.equal(pointers(null), '线上版本未知');
  assert.equal(pointers({ version: null, trial: none } as AppReleaseView), '尚无线上版本');
});
