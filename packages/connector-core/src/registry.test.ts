// biome-ignore-all lint/suspicious/noTemplateCurlyInString: the references of a routes file look like that
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { freePort, serve, tempDir } from '#tests/support';
import { buildConfig, EndpointRegistry, expandEnv, joinUrl, loadRoutesFile, toBaseRelative } from './registry.ts';
import type { CapabilityRoute, Endpoint } from './types.ts';

const endpoint = (id: string, more: Partial<Endpoint> = {}): Endpoint => {
  return { id, kind: 'direct', base: 'http://h/api', priority: 10, ...more };
};
const route = (capabilityId: string, more: Partial<CapabilityRoute> = {}): CapabilityRoute => {
  return { capabilityId, endpointCandidates: ['e1'], method: 'GET', path: '/x', ...more };
};

test('addresses are filled in, joined and taken apart', () => {
  const env = { A: 'http://a', EMPTY: '', CHAIN: '${A}' };
  const texts = {
    '${A}/x': 'http://a/x',
    '${NONE:-http://d}': 'http://d',
    '${EMPTY:-http://d}': 'http://d',
    '${NONE}${NONE:-}': '',
    '${CHAIN}': '${A}',
    '$A ${1A} ${A:=x} ${A': '$A ${1A} ${A:=x} ${A',
  };
  for (const [text, expanded] of Object.entries(texts)) assert.equal(expandEnv(text, env), expanded);
  assert.equal(expandEnv(5, env), 5);
  assert.deepEqual(
    [joinUrl(' http://h/api// ', '/x'), joinUrl('http://h/api', 'x?a=1'), joinUrl('http://h/api/', '')],
    ['http://h/api/x', 'http://h/api/x?a=1', 'http://h/api'],
  );
  const relative = {
    'http://h/api/a?b': '/a?b',
    'http://h/api': '/',
    'http://h/api?b': '/?b',
    'http://h/apix/y': '/apix/y',
  };
  for (const [url, rest] of Object.entries(relative)) assert.equal(toBaseRelative(url, 'http://h/api/'), rest);
});

test('a secret comes from the environment first, and is looked up for each request', () => {
  const env: Record<string, string> = { TOKEN: 'from-env', OTHER: 'elsewhere' };
  const secrets = { TOKEN: 'from-file', LINKED: '${OTHER}', HOLLOW: '${NONE}' };
  const registry = new EndpointRegistry([], { env, secrets });
  const header = (secretRef?: string, type?: 'Bearer') => {
    return registry.authHeaders(endpoint('e1', { auth: { secretRef, type } })).authorization;
  };
  assert.equal(header('TOKEN'), 'AppToken from-env');
  env.TOKEN = '';
  assert.deepEqual([header('TOKEN', 'Bearer'), header('LINKED')], ['Bearer from-file', 'AppToken elsewhere']);
  for (const missing of [undefined, 'NONE', 'HOLLOW']) {
    assert.throws(() => header(missing), { code: 'missing_secret' });
  }
});

test('a file that makes no sense is refused with its reason', async (t) => {
  const cases: [file: unknown, message: string][] = [
    [[], 'routes.json 顶层必须是一个对象'],
    [null, 'routes.json 顶层必须是一个对象'],
    [{ capabilities: [{}] }, 'capabilities 里有一条缺少 id'],
    [{ capabilities: [{ id: 'a' }, { id: 'a' }] }, '能力 id 重复：a'],
    [{ endpoints: [null] }, '端点缺少 id'],
    [{ endpoints: [endpoint('a'), endpoint('a')] }, '端点 id 重复：a'],
    [{ endpoints: [endpoint('a', { base: '${NOWHERE_AT_ALL}' })] }, '端点 a 的 base 不是 http(s) 地址：'],
    [{ endpoints: { a: 1 } }, 'routes.json 的 endpoints 必须是一个列表'],
    [{ routes: [{}] }, '路由缺少 capabilityId'],
    [{ routes: [route('a'), route('a')] }, '能力 a 配置了多条路由（一个能力只能有一个映射）'],
  ];
  for (const [file, message] of cases) {
    assert.throws(() => buildConfig(file), { name: 'ConnectorError', code: 'route_invalid', message });
  }
  const file = path.join(tempDir(t), '路由 表.json');
  await assert.rejects(loadRoutesFile(file), { code: 'route_invalid', message: /^读不到路由表：.*ENOENT/ });
  fs.writeFileSync(file, '{');
  await assert.rejects(loadRoutesFile(file), { code: 'route_invalid', message: /^路由表不是合法 JSON：/ });
  fs.writeFileSync(file, '\uFEFF{"version":0}');
  const config = await loadRoutesFile(pathToFileURL(file));
  assert.deepEqual([config.filePath, config.version, config.writeFailoverPolicy], [file, 1, 'never']);
});

test('what else is wrong is listed, and the rest works', () => {
  const config = buildConfig({
    breaker: { failureThreshold: 2 },
    envelope: { errorCodeField: 'err' },
    writeFailoverPolicy: 'always',
    failoverOnErrorCodes: 'engine_not_primary',
    endpoints: [endpoint('e1', { priority: 20, base: 'HTTP://h' }), endpoint('e2'), endpoint('e3')],
    capabilities: [{ id: 'lonely', title: '没有路由' }, { id: 'read' }],
    routes: [
      route('read', { endpointCandidates: ['e1', 'e3', 'typo', 'e2', 'e3'] }),
      route('wrong', { method: 'get' as 'GET', path: 'x' }),
      route('nowhere', { endpointCandidates: [] }),
    ],
  });
  assert.deepEqual(config.validation, {
    errors: [
      '路由 read：候选端点 typo 未在 endpoints 里注册',
      '路由 wrong：method 只支持 GET/POST，当前 get',
      '路由 wrong：path 必须以 / 开头（相对 base），当前 x',
      '路由 nowhere：endpointCandidates 不能为空',
      'writeFailoverPolicy 只能是 never / not_executed，当前 always',
    ],
    warnings: [
      '路由 wrong：能力元数据缺失（能跑，但目录里看不到它，模型选不中）',
      '能力 lonely（没有路由）：没有路由映射，调用会返回 unknown_capability',
    ],
  });
  const candidates = config.routes.candidatesFor('read').map(({ id }) => id);
  assert.deepEqual(candidates, ['e3', 'e2', 'e1'], 'by priority, then as written, each once');
  assert.deepEqual(config.failoverOnErrorCodes, []);
  assert.deepEqual([config.breaker.failureThreshold, config.breaker.cooldownMs], [2, 30_000]);
  assert.deepEqual([config.envelope.errorCodeField, config.envelope.dataField], ['err', 'data']);
});

test('a breaker opens, cools down, and lets a few requests try', () => {
  let now = 5000;
  const breaker = { failureThreshold: 3, cooldownMs: 30_000 };
  const registry = new EndpointRegistry([endpoint('e')], { breaker, now: () => now });
  const stateOf = () => registry.healthOf('e').state;
  for (const code of ['timeout', 'business_error', 'unauthorized', 'route_not_covered', 'timeout'] as const) {
    registry.markFailure('e', code);
  }
  assert.equal(stateOf(), 'closed', 'refusals say nothing about the endpoint');
  registry.markSuccess('e');
  for (const code of ['timeout', 'upstream_error', 'business_error', 'endpoint_unavailable'] as const) {
    registry.markFailure('e', code);
  }
  assert.equal(stateOf(), 'open');
  now += 29_999;
  const message = '端点 e 熔断中，约 1s 后试探';
  assert.deepEqual(registry.gate('e'), { ok: false, code: 'circuit_open', message, retryAtMs: 35_000 });
  now += 1;
  assert.deepEqual(registry.gate('e'), { ok: true, halfOpen: true });
  assert.equal(registry.gate('e').ok, false, 'one trial at a time');
  registry.markFailure('e', 'timeout');
  assert.equal(stateOf(), 'open', 'one failure is enough now');
  now += 30_000;
  assert.equal(registry.gate('e').ok, true);
  registry.markFailure('e', 'business_error');
  now += 29_999;
  assert.equal(registry.gate('e').ok, false, 'the trial told nothing');
  now += 1;
  assert.equal(registry.gate('e').ok, true, 'so another may try after one more cool-down');
  registry.markSuccess('e');
  assert.deepEqual(registry.healthOf('e'), {
    state: 'closed',
    consecutiveFailures: 0,
    halfOpenTrials: 0,
    openedAtMs: 0,
    lastFailureAtMs: 65_000,
    lastSuccessAtMs: 95_000,
  });
});

test('a health check asks the origin, and any answer below 500 is a sign of life', async (t) => {
  let status = 503;
  const asked: unknown[] = [];
  const origin = await serve(t, ({ method, url, headers }, response) => {
    asked.push([method, url, headers.authorization]);
    response.writeHead(status, { location: '/elsewhere' }).end();
  });
  const healthCheck = { path: '/health' };
  const list = [
    endpoint('e', { base: `${origin}/api/v2`, healthCheck }),
    endpoint('gone', { base: `http://127.0.0.1:${await freePort()}`, healthCheck }),
    endpoint('odd', { base: 'http://:80/api', healthCheck }),
    endpoint('silent'),
  ];
  const registry = new EndpointRegistry(list, { breaker: { failureThreshold: 1 } });
  assert.equal((await registry.healthCheck('e')).ok, false);
  assert.equal(registry.healthOf('e').state, 'open');
  for (status of [404, 302]) {
    const { latencyMs, ...result } = await registry.healthCheck('e');
    assert.deepEqual(result, { endpointId: 'e', url: `${origin}/health`, ok: true, status });
  }
  assert.equal(registry.healthOf('e').state, 'closed');
  assert.deepEqual(asked, Array(3).fill(['GET', '/health', undefined]));
  for (const id of ['gone', 'odd']) assert.equal((await registry.healthCheck(id)).code, 'endpoint_unavailable');
  assert.deepEqual(await registry.healthCheck('silent'), {
    endpointId: 'silent',
    ok: false,
    code: 'no_endpoint',
    message: 'silent 未配置 healthCheck.path',
  });
  await assert.rejects(registry.healthCheck('unknown'), { code: 'no_endpoint', message: '端点 unknown 未注册' });
});
