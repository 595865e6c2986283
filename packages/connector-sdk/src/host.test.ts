/*
 * Runs `host.ts` directly as a child process, without the queue and time limits of
 * `connectorHost`, and compares its exit status, reply lines and standard error. Each test writes
 * a connector's source into a temporary folder and starts the host there. One test sends requests
 * to a working driver, the other tries entries that give no driver at all.
 */
import assert from 'node:assert/strict';
import path from 'node:path';
import { test } from 'node:test';
import { runChild } from '#common';
import { connectorFolder, SDK } from './connector.fixture.ts';

const entry = `
import { writeSync } from 'node:fs';
console.log('loading');
writeSync(1, 'by number');
process.stdout.write('half a line');
export function createDriver(config) {
  console.log('creating');
  return {
    catalog: () => ({ count: 3, config }),
    async devices(...args) {
      console.log('serving');
      await new Promise((resolve) => setTimeout(resolve, 20));
      return args;
    },
    properties() { throw new Error('broken'); },
    history() { throw Object.assign(new Error('gone'), { code: 'no_series', httpStatus: 404, detail: { at: 1 } }); },
    callService: () => 10n,
    bare() { throw Object.assign(Object.create(null), { code: 10n }); },
    late() { throw new DOMException('too late', 'TimeoutError'); },
    nested() { throw { message: { left: 10n }, code: 'refused', httpStatus: 401 }; },
  };
}`;

/**
 * The host resolves its entry against the working directory, hence `cwd`. It ends by itself once
 * the input has ended and its lines are answered.
 */
async function host(cwd: string, input: string, env: Record<string, string> = {}) {
  const { code, stdout, stderr } = await runChild(process.execPath, [path.join(SDK, 'src/host.ts')], {
    cwd,
    input,
    env: { PATH: process.env.PATH, ...env },
  });
  // Each reply ends with a line break, so the piece after the last one is empty and is cut off;
  // with no replies, `['']` becomes `[]`.
  return { code, replies: stdout.split('\n').slice(0, -1), printed: stderr };
}

test('a host answers line by line in order, and prints nothing else', async (t) => {
  // Request and expected reply, in order: `devices` takes 20 ms and `catalog` none, so answers
  // given side by side would swap places. A missing `id` is left out of the reply, and `args` that
  // is no list counts as empty. In `bare` and `nested` a BigInt has no JSON form, so only that
  // field falls back to its default.
  const lines: [string, unknown][] = [
    ['{"id":1,"method":"devices","args":["a\u2028b",2]}', { id: 1, ok: true, result: ['a\u2028b', 2] }],
    ['{"id":"x","method":"catalog","args":[]}\r', { id: 'x', ok: true, result: { count: 3, config: {} } }],
    ['{"method":"devices","args":"no list"}', { ok: true, result: [] }],
    ['{"id":2,"method":"toString"}', fault(2, '未知方法：toString', 'bad_method', 400)],
    ['{"id":3,"method":"properties"}', fault(3, 'broken', 'connector_error', 502)],
    ['{"id":4,"method":"history"}', fault(4, 'gone', 'no_series', 404, { at: 1 })],
    ['{"id":5,"method":"callService"}', fault(5, 'Do not know how to serialize a BigInt', 'connector_error', 502)],
    ['{"id":6,"method":"bare"}', fault(6, '[Object: null prototype] { code: 10n }', 'connector_error', 502)],
    ['{"id":7,"method":"nested"}', fault(7, "{ message: [Object], code: 'refused', httpStatus: 401 }", 'refused', 401)],
    ['{"id":8,"method":"late"}', fault(8, 'too late', 'connector_error', 502)],
  ];
  // The first three lines are no JSON objects and get no reply. The last request has no line break
  // after it, so it is answered only when the input ends.
  const input = ['', 'no json', '[1]', ...lines.map(([line]) => line)].join('\n');
  // A configuration that can't be parsed reaches the driver as `{}`, which the reply of `catalog`
  // shows.
  const { code, replies, printed } = await host(connectorFolder(t, { 'index.js': entry }), input, {
    CONNECTOR_CONFIG: 'no json',
  });
  assert.deepEqual(
    replies.map((line) => JSON.parse(line)),
    lines.map(([, reply]) => reply),
  );
  assert.equal(code, 0);
  for (const text of ['loading', 'by number', 'half a line', 'creating', 'serving'])
    assert.ok(printed.includes(text), text);
});

function fault(id: number, message: string, code: string, httpStatus: number, detail: unknown = null) {
  return { id, ok: false, error: { message, code, httpStatus, detail } };
}

test('a host whose connector cannot be used says why and ends', async (t) => {
  for (const [text, status, message] of [
    ['export const other = 1;', 2, '[lconn-host] 入口必须导出 createDriver(config)'],
    ['export default async () => 5;', 2, '[lconn-host] createDriver 必须返回对象'],
    [
      'export function createDriver() { throw new Error("no base"); }',
      3,
      '[lconn-host] 连接器加载失败：Error: no base',
    ],
    ['not a module', 3, '[lconn-host] 连接器加载失败：'],
  ] as const) {
    // With no input at all, the status must come from loading: 2 for an entry of the wrong shape,
    // 3 for one that throws or doesn't parse.
    const { code, replies, printed } = await host(connectorFolder(t, { 'main.js': text }), '', {
      CONNECTOR_ENTRY: 'main.js',
    });
    assert.deepEqual([code, replies], [status, []]);
    assert.ok(printed.includes(message), printed);
  }
});
