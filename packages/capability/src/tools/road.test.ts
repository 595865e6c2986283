/*
 * Runs one agent turn from end to end, with doubles for the engine and the model and a gateway
 * started for the test. The scripted model reads a property, asks the user and writes to the
 * device. The turn stands still at the question until the test posts an answer, so the events are
 * awaited in the order start, ask, done. The tool results are then held against the engine's
 * writes and the gateway's pending approvals.
 */
import assert from 'node:assert/strict';
import path from 'node:path';
import { test } from 'node:test';
import { codeRoot } from '#common';
import { read } from '#tests/chat';
import { startEngine } from '#tests/doubles/engine';
import { modelScript, startModel } from '#tests/doubles/model';
import { startGateway } from '#tests/gateway';
import { freePort } from '#tests/support';

const PUMP = 'K0801AB-DUV-01-02';
const WRITE = { deviceCode: PUMP, code: 'APumpStartStopControl', value: 1 };

test('the agent reads a device, asks the user, and holds a write for approval', async (t) => {
  const [engine, model, port] = await Promise.all([startEngine(t, { device: PUMP }), startModel(t), freePort()]);
  // The port is picked beforehand because DAVUDOV_MOCK has to name the same address that MOCK_PORT
  // gives.
  const gateway = await startGateway(t, {
    MOCK_PORT: String(port),
    DAVUDOV_MOCK: `http://127.0.0.1:${port}`,
    DAVUDOV_DSH_BIN: path.join(codeRoot, 'apps/agent/main.mjs'),
    DEEPSEEK_API_KEY: 'test-key',
    DEEPSEEK_BASE_URL: model.url,
    ENGINE_BASE: engine.url,
    DATA_DEVKEY_WRITE: '1',
  });
  const question = { question: '开哪台泵？', options: [{ label: 'A泵' }, { label: 'B泵' }] };
  const message = modelScript(
    { tool: 'device_get_properties', input: { deviceCode: PUMP, codes: ['WaterLevel'] } },
    { tool: 'ask_user', input: question },
    { tool: 'device_set_property', input: WRITE },
    '等审批',
  );
  const turn = read(gateway, '/chat/stream', { message });
  const { jobId } = await turn.see('start');
  const asked = await turn.see('ask');
  // Option indexes count from one: 1 picks A泵, the first option.
  const answer = { qid: asked.question.id, optionIndexes: [1], text: '先开五分钟' };
  assert.equal((await gateway.send('POST', `/chat/jobs/${jobId}/answer`, answer)).status, 200);
  assert.equal((await turn.see('done')).answer, '等审批');

  const results = turn.events.flatMap((event) => (event.kind === 'tool_result' ? [String(event.result)] : []));
  const [reading, answered, held] = results;
  assert.match(reading!, /在线，1 项属性：\n液位（WaterLevel）= 1.42 m\n（traceId .{8}）$/);
  assert.match(answered!, /^用户已回答：用户选择了：1\) A泵；用户补充：先开五分钟。/);
  // The held write answers with JSON. Its approval id has to be the one pending ticket, while the
  // engine has seen no write.
  const { approvalId, requested } = JSON.parse(held!);
  assert.deepEqual(requested, WRITE);
  assert.equal(engine.writes().length, 0);
  const { approvals } = (await gateway.get('/approvals?status=pending')).body.data;
  assert.deepEqual(
    approvals.map((ticket: { id: string }) => ticket.id),
    [approvalId],
  );
});
