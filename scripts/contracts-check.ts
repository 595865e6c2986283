// Checks that the ledger of shared contracts, the code and the services agree; to be run after each change of one.
// CONTRACTS_TEST_PORT=18160 node scripts/run.mjs scripts/contracts-check.ts
import { spawn } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import { codeRoot, comesUp, endOf, fetchJson } from '#common';
import {
  CONTRACTS_VERSION,
  isValidAppId,
  isValidVersion,
  MANIFEST_TYPES,
  type ManifestKind,
  validateManifest,
} from '#contracts/manifest';
import { checkList, endWith } from './lib/checks.ts';

const SERVICES = { 数据资产服务: 'data', 环境管理: 'envsvc', 市场: 'market' };
const LONGEST_START_MS = 60_000;

const { check, results } = checkList({ passed: '✓', failed: '✗', detail: ' — ' });
const told = (extra: unknown) => JSON.stringify(extra).slice(0, 260);

await endWith(run(), { says: '', code: 1 });

async function run(): Promise<boolean> {
  console.log('契约包自检');
  console.log('\n[1] 台账与代码一致');
  checkLedger();
  console.log('\n[2] 标识规则');
  checkNames();
  console.log('\n[3] manifest 校验行为');
  checkManifests();
  console.log('\n[4] 没有第二份实现');
  checkMarket();
  console.log('\n[5] /health 暴露契约版本');
  await checkHealth();
  const { passed, failed } = results;
  console.log(`\n结果：${passed} 通过 / ${failed.length} 失败`);
  if (failed.length) console.log(['失败项：', ...failed.map(({ name }) => ` - ${name}`)].join('\n'));
  return failed.length === 0;
}

interface Contract {
  name: string;
  owner?: string;
  implementedBy?: string[];
  fields?: { type: string };
}

function checkLedger(): void {
  const { contractsVersion, contracts } = JSON.parse(source('packages/contracts/contracts.json'));
  const ledger = { registry: contractsVersion, code: CONTRACTS_VERSION };
  check('contracts.json 版本 = 代码常量', ledger.registry === ledger.code, told(ledger));
  const types: string = contracts.find(({ name }: Contract) => name === 'manifest').fields.type;
  const registered = types.split('|').map((type) => type.trim());
  const lists = { registered: registered.filter(Boolean).sort(), code: [...MANIFEST_TYPES].sort() };
  check('manifest.type 台账 = 代码', String(lists.registered) === String(lists.code), told(lists));
  const isComplete = ({ owner, implementedBy }: Contract) => owner && implementedBy?.length;
  check('每个契约都有 owner 与 implementedBy', contracts.every(isComplete));
}

function checkNames(): void {
  check('appId 合法：pump-card', isValidAppId('pump-card'));
  check('appId 非法：大写/下划线', !['Pump_Card', '_x'].some(isValidAppId));
  check('版本合法：1.0.0 / 1.2.3-dev.1 / 1.0.0+meta', ['1.0.0', '1.2.3-dev.1', '1.0.0+meta'].every(isValidVersion));
  check('版本非法：1.0 / v1', !['1.0', 'v1'].some(isValidVersion));
}

function checkManifests(): void {
  const { entry, ...rest } = { appId: 'pump-card', version: '1.0.0', name: '泵卡片', type: 'web', entry: 'index.html' };
  const noPage = { ...rest, requestedCapabilities: [] };
  const base = { ...noPage, entry };
  const connector = { connectorId: 'conn-a', version: '1.0.0', name: '连接器', type: 'web' };
  const cases: [name: string, manifest: unknown, expected: string | null, kind?: ManifestKind][] = [
    ['web 合法', base, null],
    ['web 缺 entry 被拒', noPage, 'manifest_missing_entry'],
    ['cs 缺 backend.healthUrl 被拒', { ...noPage, type: 'cs' }, 'manifest_cs_missing_backend_health'],
    ['android 合法', { ...noPage, type: 'android' }, null],
    ['harmony 合法', { ...noPage, type: 'harmony' }, null],
    ['未知形态 ios 被拒', { ...base, type: 'ios' }, 'manifest_bad_type'],
    ['appId 不一致被拒', { ...base, appId: 'other-app' }, 'manifest_appId_mismatch'],
    ['version 不一致被拒', { ...base, version: '2.0.0' }, 'manifest_version_mismatch'],
    ['缺 requestedCapabilities 被拒（app）', { ...rest, entry }, 'manifest_bad_capabilities'],
    ['连接器不要求 requestedCapabilities', connector, null, 'connector'],
    ['非对象被拒', null, 'manifest_not_object'],
  ];
  for (const [name, manifest, expected, kind = 'app'] of cases) {
    const got = validateManifest(manifest, kind === 'connector' ? 'conn-a' : 'pump-card', '1.0.0', kind);
    const expect = expected ? [expected] : [];
    check(name, expected ? got.some((code) => code === expected) : !got.length, told({ got, expect }));
  }
}

function checkMarket(): void {
  const market = fs.globSync('services/market/src/**/*.ts', { cwd: codeRoot }).map(source);
  const imports = (name: string) => new RegExp(`import [^;]*\\b${name}\\b[^;]*from '#contracts/manifest'`);
  check('market 不再自定义 validateManifest', !market.some((text) => /\bfunction validateManifest\b/.test(text)));
  check(
    'market 从契约包引入',
    market.some((text) => imports('validateManifest').test(text)),
  );
  check(
    'market 标识规则来自契约包',
    market.some((text) => imports('isValidAppId').test(text)),
  );
}

async function checkHealth(): Promise<void> {
  for (const [name, service] of Object.entries(SERVICES)) {
    const isTold = source(`services/${service}/src/routes/about.ts`).includes('contractsVersion: CONTRACTS_VERSION');
    check(`${name} health 带 contractsVersion`, isTold);
  }
  const port = process.env.CONTRACTS_TEST_PORT || '18160';
  const folder = path.join(codeRoot, 'var/contracts-test');
  const child = spawn(process.execPath, ['services/data/src/server.ts'], {
    cwd: codeRoot,
    stdio: ['ignore', 'pipe', 'pipe'],
    env: {
      ...process.env,
      DATA_PORT: port,
      DATA_ENV_ID: 'contracts-test',
      DATA_DIR: folder,
      DATA_ACCESS_LOG: path.join(folder, 'access.jsonl'),
      DATA_AUDIT_FILE: path.join(folder, 'audit.jsonl'),
      DATA_QUIET: '1',
    },
  });
  for (const output of [child.stdout, child.stderr]) output.resume();
  const ended = endOf(child);
  const url = `http://127.0.0.1:${port}/data/v1/health`;
  const hasEnded = () => child.exitCode !== null;
  const isUp = await comesUp(url, { limitMs: LONGEST_START_MS, timeoutMs: 2000, pauseMs: 200, hasEnded });
  if (isUp) {
    const { json } = await fetchJson(url, { timeoutMs: 10_000 });
    const contractsVersion = json?.data?.contractsVersion;
    const isSame = contractsVersion === CONTRACTS_VERSION;
    check('数据资产服务 /health 实际返回 contractsVersion', isSame, told(contractsVersion ?? null));
  } else check('数据资产服务能起来（用于验证 health 字段）', false);
  child.kill();
  await ended;
}

function source(file: string): string {
  return fs.readFileSync(path.join(codeRoot, file), 'utf8');
}
