import assert from 'node:assert/strict';
import { test } from 'node:test';
import { mapRequest, mapResponse, readPath, toQueryString, writePath } from './mapping.ts';

test('arguments become request fields, and what is missing stays missing', () => {
  const map = { from: 'startTime', severity: 'severityCode', 'area.code': 'scope.locationCode' };
  const cases: [args: Record<string, unknown>, map: Record<string, string> | undefined, fields: unknown][] = [
    [{ from: 0, severity: 'major', page: 3 }, map, { startTime: 0, severityCode: 'major' }],
    [{ from: null, area: { code: 'STA' } }, map, { scope: { locationCode: 'STA' } }],
    [
      { from: 1, page: 3, size: null },
      { '*': '*', from: 'startTime' },
      { page: 3, startTime: 1 },
    ],
    [{ from: 1, size: null }, undefined, { from: 1, size: null }],
    [{}, { toString: 'text' }, {}],
  ];
  for (const [args, given, fields] of cases) assert.deepEqual(mapRequest(args, given), fields);
});

test('lists are carried over element by element', () => {
  const data = {
    total: 2,
    items: [
      { code: 'a', text: '水位高' },
      { code: 'b', text: null, more: 1 },
    ],
    none: [],
  };
  const map = {
    total: 'total',
    'items[].code': 'alerts[].id',
    'items[].text': 'alerts[].words.zh',
    'none[].x': 'empty[].x',
    'absent[].x': 'absent[].x',
  };
  assert.deepEqual(mapResponse(data, map), {
    total: 2,
    alerts: [{ id: 'a', words: { zh: '水位高' } }, { id: 'b' }],
    empty: [],
  });
  assert.deepEqual(readPath(data, 'items[].code'), ['a', 'b']);
  assert.deepEqual([mapResponse('text', map), mapResponse(undefined, map), mapResponse('text')], [{}, {}, 'text']);
});

test('a path cannot reach what every record inherits', () => {
  writePath({}, '__proto__.polluted', true);
  assert.equal(({} as Record<string, unknown>).polluted, undefined);
});

test('a query string holds what was given, in its order', () => {
  assert.equal(toQueryString({ b: 1, a: '水 &', no: null, list: ['x'] }), 'b=1&a=%E6%B0%B4%20%26&list=%5B%22x%22%5D');
  assert.equal(toQueryString({ half: '\ud83d' }), 'half=%EF%BF%BD');
  assert.equal(toQueryString(), '');
});
