/*
 * Runs the example connector as a real child process against a small registry kept in memory, and
 * reads its exit code and printed lines. The registry checks manifests with the shared validator,
 * so the example's manifest is tested along with its code. One test lets it report once and end;
 * the other keeps it running while the registry forgets it, goes away and returns.
 */
import assert from 'node:assert/strict';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { runChild } from '#common';
import { type ConnectorManifest, validateConnectorManifest } from '#contracts/connectors';
import { answer, createService, route } from '#server';
import { startProgram } from '#tests/service';
import { freePort, tempDir, until } from '#tests/support';

const SCRIPT = path.join(import.meta.dirname, 'index.ts');
/**
 * Fixed, so that the printed line can be compared word for word.
 */
const LAST_SEEN = '2026-01-01T00:00:00.000Z';

/** The registry as far as connectors see it: one owner for the domains of a system, a pass for whoever writes. */
function registry() {
  const known = new Map<string, ConnectorManifest>();
  const envelope = {
    success: (data: unknown) => ({ code: 0, message: 'success', data }),
    refusal: ({ status, message }: { status: number; message: string }) => ({ code: status, message }),
  };
  const refuse = (status: number, message: string) => answer({ status, body: { code: status, message } });
  const service = createService({
    envelope,
    routes: [
      route('POST', '/connectors/register', {}, ({ req, body }) => {
        if (req.headers['x-connector-token'] !== 'pass') return refuse(401, '连接器口令不匹配');
        const fault = validateConnectorManifest(body, { writesNeedReason: false });
        if (fault) return refuse(400, fault);
        // Only a different id with the same system is a conflict; the same connector may register
        // again and replaces its entry.
        const owner = [...known.values()].find(
          ({ system, connectorId }) => system === body.system && connectorId !== body.connectorId,
        );
        if (owner) return refuse(409, `归 ${owner.connectorId}`);
        known.set(body.connectorId, body);
        return answer({ status: 201, data: body });
      }),
      route('POST', '/connectors/:id/report', {}, ({ params, body }) => {
        if (!known.has(params.id!)) return refuse(404, `未注册的连接器：${params.id}`);
        // Compares the order of the keys too: first the covered fields, then the sample.
        assert.deepEqual(Object.keys(body), ['dataDomains', 'devices', 'health', 'sample']);
        return { lastSeenAt: LAST_SEEN };
      }),
      route('GET', '/connectors/:id/health', {}, () => ({ status: 'healthy', ageSec: 0, limitSec: 60 })),
    ],
  });
  // Forgetting empties the registry while it goes on listening, so reports then get a 404 instead
  // of a refused connection.
  return { ...service, forget: () => known.clear() };
}

/**
 * A given port lets a later registry take over the address of a stopped one.
 */
async function startRegistry(t: TestContext, port = 0) {
  const service = registry();
  const listening = await service.listen({ port });
  t.after(listening.stop);
  return { ...listening, forget: service.forget };
}

/**
 * What a case adds comes last and so can replace a default, as the wrong token does.
 */
const settings = (base: string, more = {}) => ({
  PATH: process.env.PATH,
  DAVUDOV_MOCK: base,
  CONNECTOR_TOKEN: 'pass',
  ...more,
});

async function runOnce(base: string, more = {}) {
  const env = settings(base, { RUN_ONCE: '1', ...more });
  const { code, stdout, stderr } = await runChild(process.execPath, [SCRIPT], { env });
  // The first line is dropped because it names the base, whose port changes from run to run.
  // Errors follow whatever went to stdout.
  return { code, lines: (stdout + stderr).trim().split('\n').slice(1) };
}

test('the example registers, reports and tells its health, or why it may not', async (t) => {
  const { url } = await startRegistry(t);
  // The slash at the end of the base must be removed by the example, or its paths would begin with
  // two.
  assert.deepEqual(await runOnce(`${url}/`), {
    code: 0,
    lines: [
      '[connector] 已注册 bas-rest-demo（BAS，3 个数据域）',
      `[connector] 上报 #1 ok（lastSeenAt ${LAST_SEEN}）`,
      '[connector] 健康 healthy（age=0s / 阈值 60s）',
    ],
  });
  // The registry still holds bas-rest-demo from the run before, and the second id brings the same
  // system.
  assert.deepEqual(await runOnce(url, { CONNECTOR_ID: 'second' }), {
    code: 2,
    lines: ['[connector] 注册冲突：归 bas-rest-demo'],
  });
  assert.deepEqual(await runOnce(url, { CONNECTOR_TOKEN: 'wrong' }), {
    code: 2,
    lines: ['[connector] 注册失败 HTTP 401：连接器口令不匹配'],
  });
  const away = await runOnce(`http://127.0.0.1:${await freePort()}`);
  // A refused connection throws out of the registration, so the code is 3, while a refusal by the
  // registry gives 2.
  assert.equal(away.code, 3);
  assert.match(away.lines[0]!, /^\[connector] 异常退出：.*ECONNREFUSED/);
});

test('the example goes on while the service is away, and ends when it is told to', async (t) => {
  const first = await startRegistry(t);
  const connector = startProgram(SCRIPT, settings(first.url, { INTERVAL_MS: '50' }), tempDir(t));
  t.after(connector.kill);
  // The interval of 50 ms is rounded to whole seconds for display, hence 0s.
  await connector.line(/每 0s 上报一次/);
  await connector.line(/上报 #2 ok/);
  first.forget();
  await connector.line(/上报失败 HTTP 404：未注册的连接器：bas-rest-demo/);
  await first.stop();
  await connector.line(/上报失败：.*ECONNREFUSED/);
  // The new registry knows no connector, and the example registers only at its start, so a 404 is
  // the sign that it got through again.
  await startRegistry(t, first.port);
  // Earlier 404 lines are in the output already, so only what comes after this point counts.
  const heard = connector.output.length;
  await until('it reaches the service again', () => connector.output.slice(heard).some((line) => /404/.test(line)));
  // Being told to stop is a normal end: the timer is cleared, the health is asked for once more,
  // and the code is 0.
  assert.equal(await connector.stop(), 0);
  assert.match(connector.output.at(-1)!, /健康 healthy/);
});
