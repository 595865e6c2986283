/*
 * Tests the environment page's logic without drawing it: attention items, search, offered
 * versions, log text, usage sums and error words. Several of these functions read the shared state
 * object instead of taking arguments, so tests write to it first and beforeEach puts it back. The
 * row helper supplies a complete environment, and each test overrides just the fields it is about.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import type { PublicSnapshot } from '#contracts/environments';
import type { VersionRow } from '#contracts/market-apps';
import type { EnvRequest, MyEnvRow } from '#contracts/market-environments';
import type { AppReleaseView } from '#contracts/market-releases';
import { offeredVersions } from './deploy/versions.ts';
import { attentionItems } from './environments/attention.ts';
import { envMatches } from './environments/cards.ts';
import { httpError } from './faults.ts';
import { fmtMB } from './formats.ts';
import { buildLogText } from './logs.ts';
import { viewFromHash } from './navigation.ts';
import { state } from './state.ts';
import { shareOf, usageByApp } from './usage.ts';

const DAY_MS = 86_400_000;
/**
 * Taken once, before any test has written to state. It is cloned again before each test, so that a
 * change inside a nested object cannot leak into the next one. Since releases is copied as
 * undefined, a test of code that calls its get has to set it first.
 */
const fresh = structuredClone({ ...state, releases: undefined });
beforeEach(() => Object.assign(state, structuredClone(fresh)));

/**
 * A running test environment with an app and a version. The spread comes last, so an explicit null
 * in more replaces the default.
 */
const row = (more: Partial<MyEnvRow> = {}) =>
  ({
    envId: 'vm_1',
    name: '联调',
    appId: 'pump',
    appName: '泵',
    appVersion: '1.0.0',
    envType: 'test',
    status: 'running',
    cpu: 1,
    memMB: 512,
    diskGB: 10,
    deployedAt: null,
    deployedBy: null,
    owner: { name: null },
    ...more,
  }) as MyEnvRow;

test('what needs doing is named, and what waits for a day counts from the next second on', () => {
  const now = Date.parse('2026-03-02T00:00:00Z');
  const request = (status: string, ago: number) =>
    ({ status, createdAt: new Date(now - ago).toISOString() }) as EnvRequest;
  // One row is unlike the others in each respect: the unknown status counts as stopped, and the
  // missing appId as unbound.
  state.vms = [row(), row({ status: 'unknown' }), row({ appId: null })];
  // Exactly one day old is not yet late, so only the rejected request is reported here. One second
  // more, further down, makes the pending one appear.
  state.requests = [request('pending', DAY_MS), request('rejected', 5)];
  // Cuts the bracketed time out of the text, so that the comparison does not depend on how
  // exactTime formats it.
  const texts = () => attentionItems(now).map(({ text }) => text.replace(/（.*）/, ''));
  const others = ['1 个环境已停止，绑定应用暂时不可访问', '1 个环境未绑定应用，部署与发布指针不可用'];
  assert.deepEqual(texts(), ['1 张申请被驳回，可修改规格/用途后重新提交，或废弃关单', ...others]);
  // The date "soon" parses to NaN, and no comparison with NaN is true, so that request is never
  // counted as late.
  state.requests = [request('pending', DAY_MS + 1000), { status: 'pending', createdAt: 'soon' } as EnvRequest];
  assert.deepEqual(texts(), ['1 张申请等待审批超过 24 小时', ...others]);
});

test('environments are found by every name that they have', () => {
  // The spaces and capitals of " PUMP " must not matter, and "1.0" finds version 1.0.0. The
  // stopped case fails although its empty search matches, because the row is running.
  const cases: [filter: 'all' | 'running' | 'stopped', query: string, found: boolean][] = [
    ['all', ' PUMP ', true],
    ['all', 'VM_1', true],
    ['all', 'fan', false],
    ['stopped', '', false],
    ['running', '1.0', true],
  ];
  for (const [envFilter, envQuery, found] of cases) {
    Object.assign(state, { envFilter, envQuery });
    assert.equal(envMatches(row()), found, `${envFilter} ${envQuery}`);
  }
});

test('an environment is offered the versions that may run there', () => {
  const versions = [
    { version: '4', status: 'dev' },
    { version: '3', status: 'dev' },
    { version: '2', status: 'review' },
    { version: '1', status: 'offline' },
  ] as VersionRow[];
  const release = { trial: { version: '3' } } as AppReleaseView;
  const offered = (type: string) => offeredVersions(versions, release, type).map(({ version }) => version);
  assert.deepEqual(offered('test'), ['4', '3', '2']);
  // Version 3 is only a dev build but passes as the trial version, 2 passes because it is in
  // review, and 4 has neither. The offline 1 is left out for both types.
  assert.deepEqual(offered('staging'), ['3', '2']);
  // Without release data nothing counts as a trial version, so a lone dev build leaves staging
  // with an empty list.
  assert.deepEqual(offeredVersions([versions[0]!], undefined, 'staging'), []);
});

test('the log has the latest snapshots, and says what could not be read', () => {
  const snapshots = Array.from({ length: 55 }, (_, n) => ({
    id: `snap_${n}`,
    at: '',
    kind: 'config',
  })) as PublicSnapshot[];
  const lines = buildLogText(row({ appVersion: null }), snapshots).split('\n');
  // Of 55 snapshots 40 are written, the last line being snap_54, while the heading still gives the
  // full number. The empty time comes out as a dash.
  assert.equal(lines.filter((line) => line.startsWith('[')).length, 40);
  assert.equal(lines.at(-1), '[—] snap_54 · config · -@-');
  assert.ok(lines.includes('# 当前部署版本：pump@未部署') && lines.includes('# 快照（55 个）'));
  const without = buildLogText(row({ appId: null }), [], '环境不存在或不属于你');
  assert.match(without, /\n# 环境详情不可用：环境不存在或不属于你\n# 当前部署版本：未绑定应用\n/);
  assert.match(without, /\n# 暂无快照$/);
});

test('use is summed by app, the largest first', () => {
  const ada = { name: 'Ada' } as MyEnvRow['owner'];
  // The two rows of b add up to 1 + 2 = 3 vCPU and 512 + 512 = 1024 MB, and take the name, owner
  // and date from whichever row has them. The stopped environment of a still counts in vCPU but
  // not as running, and the null memory of c adds 0. With 3 vCPU each, c comes before b although b
  // was seen first.
  state.vms = [
    row({ appId: 'b', appName: '风机' }),
    row({ appId: null, appName: null, cpu: 4 }),
    row({ appId: 'a', appName: '泵', status: 'stopped', deployedAt: '2026-01-02' }),
    row({ appId: 'b', appName: null, cpu: 2, deployedAt: '2026-01-01', owner: ada }),
    row({ appId: 'c', appName: '阀', cpu: 3, memMB: null as unknown as number }),
  ];
  const groups = usageByApp().map(({ name, owner, envs, running, vcpu, memMB, deployedAt }) =>
    [name, owner, envs, running, vcpu, memMB, deployedAt].join(' '),
  );
  assert.deepEqual(groups, [
    '未绑定应用  1 1 4 512 ',
    '阀  1 1 3 0 ',
    '风机 Ada 2 2 3 1024 2026-01-01',
    '泵  1 0 1 512 2026-01-02',
  ]);
  // Use beyond the quota stops at 100, and a quota of 0 gives 0 instead of a division by zero.
  const shares = [
    [6, 8, 75],
    [7.2, 8, 90],
    [9, 8, 100],
    [1, 0, 0],
  ] as const;
  for (const [used, quota, share] of shares) assert.equal(shareOf(used, quota), share);
  assert.deepEqual([2048, 1536, 512, -1].map(fmtMB), ['2 GB', '1.5 GB', '512 MB', '—']);
});

test('failures are told in words, or with everything that is known of them', () => {
  const reply = (status: number, body: object | null, message = '', error = '') =>
    httpError({ ok: false, status, body, message, error, data: undefined } as never);
  assert.equal(reply(404, { error: 'env_not_found', message: '没有' }), '环境不存在或不属于你');
  // A reason that is not in the table falls through to the text for the status.
  assert.equal(reply(401, { error: 'other' }), '登录状态已失效，请重新登录后再试');
  assert.equal(reply(500, { reason: 'deploy_failed' }, '起不来'), 'HTTP 500 · deploy_failed · 起不来');
  // Every plain object inherits toString, so a bare lookup in the table would find a function here
  // instead of nothing.
  assert.equal(reply(500, { reason: 'toString' }), 'HTTP 500 · toString');
  // The error kind decides the words, and the English message is not shown.
  assert.equal(reply(0, null, 'The operation timed out', 'timeout'), '请求超时');
  assert.deepEqual(['#USAGE', '#requests', '#other', ''].map(viewFromHash), ['usage', 'requests', 'envs', 'envs']);
});
