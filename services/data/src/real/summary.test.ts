/*
 * Builds the summary from six fixture devices in two stations and two systems, with the point
 * counts handed in ready-made. One test swaps the ledger file between builds and compares the
 * cells, their totals and the expected stations. The other checks the sums by system and type.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { devicesIn } from '#capability';
import { setEnv, tempDir } from '#tests/support';
import { engineTree } from './engine-tree.fixture.ts';
import { build } from './summary.ts';

const devices = devicesIn({ projects: engineTree({ STA: { BAS: 2, FAS: 1 }, STB: { BAS: 3 } }) }, (device) => ({
  online: Boolean(device.online),
  description: '',
}));
/**
 * Every device has 4 points, 3 of them good: 24 and 18 in all. `build` matches counts to devices
 * by position, so there must be one for each.
 */
const run = {
  fetched: 6,
  cached: 0,
  failed: 0,
  skipped: false,
  limit: null,
  counts: devices.map(() => ({ total: 4, good: 3 })),
};

test('what is missing is decided by the owner’s ledger alone', (t) => {
  const file = path.join(tempDir(t), 'baseline.json');
  setEnv(t, { CATALOG_BASELINE_FILE: file });
  const stations = [{ code: 'STA' }, { code: 'STC', name: '三站' }, { name: 'no code' }];
  const systems = [{ code: 'BAS' }, { code: 'CCTV' }];
  // Each case gives a name, a ledger and the cells as "station system devices", with "-" for a
  // missing one. The case without a ledger must come first: it writes nothing, and would otherwise
  // read the file of the case before it.
  const cases: [string, unknown, string[]][] = [
    ['no ledger', undefined, ['STA BAS 2', 'STA FAS 1', 'STB BAS 3']],
    ['stations × systems', { stations, systems }, ['STA BAS 2', 'STA CCTV -', 'STC BAS -', 'STC CCTV -']],
    [
      'named cells',
      { stations, cells: [{ station: 'STB', system: 'BAS' }, { station: 'STB', system: 'BAS' }, { station: 'STA' }] },
      ['STB BAS 3'],
    ],
    ['no cells', { stations, systems, cells: [] }, ['STA BAS 2', 'STA FAS 1', 'STB BAS 3']],
    ['damaged', '{', ['STA BAS 2', 'STA FAS 1', 'STB BAS 3']],
  ];
  for (const [name, ledger, expected] of cases) {
    // A string goes to the file as it is, so "{" is broken JSON there.
    if (ledger) fs.writeFileSync(file, typeof ledger === 'string' ? ledger : JSON.stringify(ledger));
    const { cells, nodes, summary } = build(devices, run);
    const shown = cells.map(({ nodeId, system, state, devices: count }) =>
      [nodeId.replace('station:', ''), system, state === 'missing' ? '-' : count].join(' '),
    );
    assert.deepEqual(shown, expected, name);
    const missing = expected.filter((cell) => cell.endsWith('-')).length;
    assert.deepEqual(summary.catalog.cells, {
      total: expected.length,
      connected: expected.length - missing,
      missing,
      na: 0,
    });
    // STC has a name in the ledger but no devices. In "named cells" no cell mentions it, yet it is
    // still an expected place.
    assert.deepEqual(
      nodes.filter(({ attrs }) => attrs?.expected).map(({ id, name: shownName }) => [id, shownName]),
      ['stations × systems', 'named cells'].includes(name) ? [['station:STC', '三站']] : [],
      name,
    );
  }
});

test('devices and points add up by system and type', () => {
  const { summary, nodes } = build(devices, run);
  assert.deepEqual(nodes[0], { id: 'line:L1', level: 'line', type: 'LINE', code: 'L1', name: '一号线' });
  assert.deepEqual(summary.bySystem, {
    BAS: { devices: 5, online: 2, points: 20 },
    FAS: { devices: 1, online: 1, points: 4 },
  });
  // BAS has 2 + 3 devices, 5 × 4 = 20 points and two stations.
  assert.deepEqual(summary.bySystemDevice.BAS, { 'BAS-1': { devices: 5, assets: 20, nodes: 2 } });
  assert.deepEqual([summary.catalog.stableRate, summary.network.stations], [75, 2]);
  // With no sub-system code, the name serves as the type's code.
  const unnamed = build([{ ...devices[0]!, subSystemCode: '' }], { ...run, counts: run.counts.slice(0, 1) });
  assert.deepEqual(unnamed.summary.deviceTypes, [{ code: '一类', name: '一类' }]);
  assert.ok(unnamed.summary.bySystemDevice.BAS!.一类);
});
