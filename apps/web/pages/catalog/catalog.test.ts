/*
 * Calls the catalogue's functions for labels, shades, device filters, wishes and notices directly
 * with small inputs and compares what they return. The tests share no data, so each can be run or
 * changed alone. Where many inputs matter, a table of cases is run through one loop or `map`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { devicesOfType } from './drawers/device-type.ts';
import { enumLabel, rwLabel } from './drawers/labels.ts';
import { wishesOf } from './grant/state.ts';
import { noticeOf } from './loading/notice.ts';
import { matrixLevel } from './views/matrix-level.ts';

test('values are shown by their names, and missing ones as missing', () => {
  const enumItems = [
    { code: 0, name: '停止' },
    { value: 1, label: '运行' },
  ];
  // Zero is a value and stays 0, while an empty string and `undefined` become a dash. An item may
  // carry its number as `code` or as `value`, and the string '1' finds the number 1. A number
  // without a name comes back unchanged.
  const cases: [property: Parameters<typeof enumLabel>[0], shown: unknown][] = [
    [{ value: 0 }, 0],
    [{ value: '' }, '—'],
    [{ value: undefined }, '—'],
    [{ value: true }, '是'],
    [{ value: 0, enumItems }, '停止'],
    [{ value: '1', enumItems }, '运行'],
    [{ value: 7, enumItems }, 7],
  ];
  for (const [property, shown] of cases) assert.equal(enumLabel(property), shown, JSON.stringify(property));
  // Case doesn't matter, and a missing flag reads as read-only.
  assert.deepEqual(['Read_Write', 'WRITE', 'read', undefined].map(rwLabel), ['读写', '只写', '只读', '只读']);
});

test('a cell is the darker the larger its share of the points is', () => {
  // With 100 as the whole, points are percentages. The pairs stand on both sides of each limit:
  // 10, 30 and 62 still belong to the lower level, 11, 31 and 63 to the next.
  const levels = [0, 10, 11, 30, 31, 62, 63].map((points) => matrixLevel(points, 100));
  assert.deepEqual(levels, ['l1', 'l1', 'l2', 'l2', 'l3', 'l3', 'l4']);
});

test('what has no code leaves out no device', () => {
  // GPS occurs in two systems, so the type alone doesn't decide. The last device has an empty
  // sub-system code and must be found by its name.
  const devices = [
    { systemCode: 'BAS', subSystemCode: 'GPS' },
    { systemCode: 'BAS', subSystemCode: 'HVAC' },
    { systemCode: 'FAS', subSystemCode: 'GPS' },
    { systemCode: 'FAS', subSystemCode: '', subSystemName: '感烟探测器' },
  ] as unknown as Parameters<typeof devicesOfType>[0];
  const found = [
    devicesOfType(devices, 'BAS', 'GPS'),
    devicesOfType(devices, 'BAS', ''),
    devicesOfType(devices, '', ''),
    devicesOfType(devices, 'FAS', '感烟探测器'),
  ];
  assert.deepEqual(
    found.map(({ length }) => length),
    [1, 2, 4, 1],
  );
});

test('one kind of data of a system is asked for once, however many device types were ticked', () => {
  // The two BAS entries differ only in device type and become one wish; FAS keeps its own for the
  // same category.
  const wishes = wishesOf(['BAS|pump|runStatus', 'BAS|fan|runStatus', 'FAS|smoke|runStatus']);
  assert.deepEqual(
    wishes.map(({ system, category }) => `${system} ${category}`),
    ['BAS runStatus', 'FAS runStatus'],
  );
});

test('a load that failed is explained by who is signed in', () => {
  // The two 403 cases differ only in `dataKey`, which changes both the title and the action
  // offered.
  const cases: [status: number, account: object | undefined, title: string, action: string | null][] = [
    [401, undefined, '数据目录需要登录', 'login'],
    [403, { currentUser: 'li', dataKey: false }, '已登录，但还没有数据 KEY', 'refresh'],
    [403, { currentUser: 'li', dataKey: true }, '数据 KEY 无权访问目录', null],
    [502, undefined, '目录服务不可达', null],
    [0, { currentUser: 'li' }, '目录服务不可达', null],
  ];
  for (const [status, account, ...expected] of cases) {
    const { title, action } = noticeOf({ status, message: '' }, account);
    assert.deepEqual([title, action], expected);
    assert.match(noticeOf({ status, message: '' }, account, true).hint, /DATA_APIKEY/); // in a browser nobody can sign in to it
  }
});
