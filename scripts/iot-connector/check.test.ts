/*
 * Runs the live check as a script of its own against a made-up connector and compares its exit
 * code and printed lines. installConnector writes the connector's modules into a temporary folder,
 * with the platform's data baked into their text, and returns the setting that leads the script
 * there. Some of the made-up errors repeat the token on purpose, so that the masking is put to
 * work.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { tempDir } from '#tests/support';
import { runScript } from '../lib/run.fixture.ts';

/**
 * The blanks around the address are there for the script to trim. The token is a text that occurs
 * nowhere else in the output, so finding it means a leak.
 */
const SETTINGS = { IOT_BASE: ' https://iot.example ', IOT_TOKEN: 'iot-secret' };

interface Platform {
  /**
   * Left out, the platform counts as healthy; once a value is given, whichever it is, health()
   * throws.
   */
  healthy?: boolean;
  devices: object[];
  /** By device key; a text is an error. */
  properties?: Record<string, object[] | string>;
}

/** Stands for the connector: the four modules, of which each gives what a small platform holds. */
function installConnector(t: TestContext, platform: Platform): { DAVUDOV_INSTALL_DIR: string } {
  const folder = tempDir(t);
  const modules = path.join(folder, 'connectors/iot-platform/src');
  fs.mkdirSync(modules, { recursive: true });
  // The ending .mjs makes Node load the text as an ES module whatever package.json says, and it is
  // one of the endings the loader looks for.
  const write = (name: string, text: string) => fs.writeFileSync(path.join(modules, `${name}.mjs`), text);
  // Only the platform is filled in here; the rest runs later in the script's process. That is why
  // the inner code joins its texts with + and not with a template.
  write(
    'index',
    `const platform = ${JSON.stringify(platform)};
    export const createIotPlatformDriver = ({ base, token }) => ({
      base,
      async health() {
        if (platform.healthy === undefined) return { ok: true, status: 200, elapsedMs: 5 };
        throw Object.assign(new Error('refused ' + token), { code: 'unauthorized', detail: { token } });
      },
      catalog: async () => ({
        devices: platform.devices, count: platform.devices.length, online: 1, partial: true,
        warnings: [{ combo: 'PJ01/STA/AFC', error: 'no answer to ' + token }],
      }),
      async properties(key) {
        const items = platform.properties[key];
        if (typeof items === 'string') throw Object.assign(new Error('slow'), { code: items });
        return { total: items.length, translated: 0, deviceId: 'i-' + key, items };
      },
      history: async (deviceKey, property) => ({ deviceKey, property, items: [], hasMore: false, capped: false }),
    });`,
  );
  write('client', 'export const createPlatformClient = () => ({ get: async () => [] });');
  // One code with two rows: the models alone satisfy the verdict, so the empty platform fails for
  // its lack of devices.
  write('thingmodel', 'export const createThingModel = () => ({ list: async () => new Map([["GATE", [1, 2]]]) });');
  write(
    'catalog',
    'export const expandCombos = () => [{ projectCode: "PJ01", locationCode: "STA", systemCode: "AFC" }];',
  );
  return { DAVUDOV_INSTALL_DIR: folder };
}

/**
 * By default a device lies in the station and system that the check prefers; more comes last and
 * can move it elsewhere.
 */
const device = (key: string, more: object = {}) => ({
  key,
  code: `C-${key}`,
  name: `闸机 ${key}`,
  deviceId: `i-${key}`,
  projectCode: 'PJ01',
  locationCode: 'STA',
  systemCode: 'AFC',
  ...more,
});

test('the live check prints what the platform has, and never the token', async (t) => {
  // Four values, one more than the check prints, which gives the line about 1 further entry.
  const values = ['open', 'count', 'fault', 'mode'].map((key) => ({
    key,
    label: key,
    value: 1,
    unit: '次',
    category: 'status',
    known: true,
  }));
  // The order walks through the choice of a sample: other has values but the wrong system, slow
  // throws, still has no values, and so g1 is shown.
  const lively: Platform = {
    devices: [device('other', { systemCode: 'BAS' }), device('slow'), device('still'), device('g1')],
    properties: { other: values, slow: 'timeout', still: [], g1: values },
  };
  const cases: [string, Platform, number, string[]][] = [
    [
      'a lively station',
      lively,
      0,
      [
        '  设备 4 台；对上实例主键 4 台（100.0%）；status=ONLINE 1 台',
        '    ! PJ01/STA/AFC: no answer to ***',
        '  样本试取失败 slow：timeout slow',
        '  g1  deviceId=i-g1  code=C-g1  name=闸机 g1',
        '    …… 另 1 条',
        '  平台当前没有历史点位：显示「暂无数据」是真实状态，不造数据',
        '结果：通过（判定：health.ok / devices>0 / models>0）',
      ],
    ],
    [
      'an empty platform',
      { devices: [] },
      1,
      [
        '  没有可取的样本设备（目录里没有带 deviceId 的设备）',
        '结果：未通过（判定：health.ok / devices>0 / models>0）',
      ],
    ],
    [
      'a refused token',
      { healthy: false, devices: [] },
      1,
      ['结果：失败 — unauthorized refused ***', 'detail: {"token":"***"}'],
    ],
  ];
  for (const [name, platform, expected, lines] of cases) {
    const { code, output } = await runScript('iot-connector-live.ts', [], {
      ...SETTINGS,
      ...installConnector(t, platform),
    });
    // Filtering leaves the expected lines that were not printed, so a failure names them. Further
    // lines and their order are not compared.
    assert.deepEqual(
      [code, lines.filter((line) => !output.includes(line))],
      [expected, []],
      `${name}:\n${output.join('\n')}`,
    );
    assert.ok(!output.join('\n').includes('iot-secret'), name);
  }
  // A blank address is trimmed to nothing and counts as missing, just like the token that is not
  // given.
  const unset = await runScript('iot-connector-live.ts', [], { IOT_BASE: ' ' });
  assert.deepEqual([unset.code, unset.output[0]], [2, '缺环境变量：IOT_BASE + IOT_TOKEN']);
  // The folder is empty, so the loader throws a plain error without a code, and the script prints
  // its default, error.
  const without = await runScript('iot-connector-live.ts', [], { ...SETTINGS, DAVUDOV_INSTALL_DIR: tempDir(t) });
  assert.match(without.output.join('\n'), /结果：失败 — error 找不到连接器模块 /);
});
