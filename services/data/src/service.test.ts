/*
 * Checks the data service by what can be seen from outside. The settings are read by a plain
 * function call, while the other tests each start a service through `startData` with only the
 * variables they care about. Requests then go over HTTP, and the tests judge the replies, the
 * access log on disk, the exit code and the printed lines.
 */
import assert from 'node:assert/strict';
import http from 'node:http';
import path from 'node:path';
import { test } from 'node:test';
import { readLines } from '#common';
import type { AccessLogEntry } from '#contracts/data-service';
import { until } from '#tests/support';
import { admin, startData } from './data-service.fixture.ts';
import { readSettings } from './settings.ts';

test('settings that say nothing sensible are as if unset, and 0 turns a limit off', () => {
  const usual = readSettings({});
  // A port and a body size must be above 0, so '-1' and '0' fall back to 18100 and 1 MiB. A log
  // limit falls back only when its text is no number, and empty texts count as unset.
  const odd = { DATA_PORT: '-1', DATA_MAX_BODY: '0', DATA_LOG_MAX_BYTES: 'many', DATA_ADMIN_TOKEN: '', DATA_HOST: '' };
  assert.deepEqual(readSettings(odd), usual);
  assert.deepEqual([usual.port, usual.maxBody, usual.environmentId], [18100, 1 << 20, 'dev-cloud-gz']);
  const { rotation, allowedOrigins, auditFile } = readSettings({
    DATA_LOG_MAX_BYTES: '0',
    DATA_LOG_KEEP_FILES: '-3',
    DATA_LOG_KEEP_DAYS: '1.5',
    DATA_ALLOWED_ORIGINS: ' https://a.example , ,https://b.example',
    DATA_AUDIT_FILE: 'audit.jsonl',
  });
  // '0' stays 0 instead of becoming the usual 20 MiB, '-3' is raised to 0, and a fraction of a day
  // is kept.
  assert.deepEqual(rotation, { maxBytes: 0, keepFiles: 0, keepDays: 1.5 });
  assert.deepEqual(
    [allowedOrigins, auditFile],
    [['https://a.example', 'https://b.example'], path.resolve('audit.jsonl')],
  );
});

test('pages of allowed origins may read replies, and no others', async (t) => {
  const service = await startData(t, { DATA_ALLOWED_ORIGINS: 'https://a.example' });
  const allowed = async (method: string, target: string, origin: string) => {
    const { status, headers } = await service.send(method, target, undefined, { ...admin, origin });
    return [status, headers.get('access-control-allow-origin'), headers.get('vary')];
  };
  const health = '/data/v1/health';
  // Preflights are answered in the `before` hook whatever the path, so an address without a route
  // gets 204 and not 404.
  assert.deepEqual(await allowed('OPTIONS', '/anything', 'https://a.example'), [204, 'https://a.example', 'origin']);
  assert.deepEqual(await allowed('OPTIONS', health, 'https://b.example'), [204, null, null]);
  assert.deepEqual(await allowed('GET', health, 'https://a.example'), [200, 'https://a.example', 'origin']);
  assert.deepEqual(await allowed('GET', '/none', 'https://a.example'), [404, 'https://a.example', 'origin']);
  // An origin has to match as a whole: this one merely begins with the allowed one and gets no
  // header.
  assert.deepEqual(await allowed('GET', health, 'https://a.example.org'), [200, null, null]);
  assert.deepEqual(await allowed('GET', '/data/v1/audit/export', 'https://a.example'), [200, null, null]);
  const file = path.join(service.folder, 'var/data/access.jsonl');
  // The line of a request is written once its caller has the reply.
  const logged = await until('four lines', () => {
    const lines = readLines<AccessLogEntry>(file);
    return lines.length >= 4 ? lines : null;
  });
  // Six requests were sent, but `record` skips the two OPTIONS, which leaves four lines in the
  // order of sending.
  assert.deepEqual(
    logged.map(({ method, reason }) => [method, reason]),
    [
      ['GET', null],
      ['GET', 'not_found'],
      ['GET', null],
      ['GET', null],
    ],
  );
});

test('bodies that can’t be used are refused, and a table of capabilities that can’t be read is said to be', async (t) => {
  const service = await startData(t, { DATA_MAX_BODY: '20', DATA_CAPABILITY_FILE: '/no/such/table.json' });
  const invoke = '/data/v1/invoke';
  // With a limit of 20 bytes, 21 are refused, while the second body has 6 + 12 + 2 = 20 and gets
  // as far as the check for `capId`. An empty body gets there too. Health fails with 500 because
  // the table's file doesn't exist.
  const cases: [string, string, unknown, number, string][] = [
    ['POST', invoke, 'x'.repeat(21), 413, 'body_too_large'],
    ['POST', invoke, `{"a":"${'x'.repeat(12)}"}`, 400, 'capId_required'],
    ['POST', invoke, '{"a"', 400, 'bad_json'],
    ['POST', invoke, '', 400, 'capId_required'],
    ['PUT', '/data/v1/health', {}, 404, 'not_found'],
    ['GET', '/data/v1/health/', undefined, 404, 'not_found'],
    ['GET', '/data/v1/health', undefined, 500, 'internal'],
  ];
  for (const [method, target, body, status, reason] of cases) {
    const reply = await service.send(method, target, body);
    assert.deepEqual([reply.status, reply.body.code, reply.body.reason], [status, status, reason], `${method} ${body}`);
  }
});

test('the service leaves in order, also while somebody keeps a connection open', async (t) => {
  const service = await startData(t, { DATA_QUIET: '1' });
  const agent = new http.Agent({ keepAlive: true });
  t.after(() => agent.destroy());
  // The reply is read to its end, so the agent keeps the idle connection open while the service
  // stops.
  await new Promise((resolve) =>
    http.get(`${service.url}/data/v1/health`, { agent }, (res) => res.resume().on('end', resolve)),
  );
  // Quiet mode prints only statuses from 400 up: this request leaves a line, the health request
  // before it none.
  await service.get('/none');
  assert.equal(await service.stop(), 0);
  const said = service.output.filter((line) => !/\[davudov-data\] (能力表|访问日志)/.test(line));
  assert.match(said[0]!, /^\[davudov-data\] \d+\.\d+\.\d+ 环境=dev-cloud-gz 监听 http:\/\/127\.0\.0\.1:\d+$/);
  assert.deepEqual(
    said.slice(1).map((line) => line.replace(/\d+ms/, '1ms')),
    ['[davudov-data] 管理面=已开启  允许跨源=无', '[data] GET /none 404 1ms', '[davudov-data] 收到 SIGTERM，退出'],
  );
});
