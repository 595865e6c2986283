import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { until } from '#tests/support';
import { startWebClient } from '#tests/web-client';

/**
 * The content is unknown and the role open, so that the same helper can also build messages that
 * must be refused.
 */
const ask = (content: unknown, role = 'user') => ({ messages: [{ role, content }] });

test('a question begins a conversation, which outlives the service', async (t) => {
  const web = await startWebClient(t);
  const first = await web.send('POST', '/web/chat', ask('一号泵在运行吗？'));
  const { sessionId } = first.body;
  assert.deepEqual(first, {
    status: 200,
    body: {
      code: 0,
      message: 'success',
      sessionId,
      title: '一号泵在运行吗？',
      data: {
        content: '你说：一号泵在运行吗？',
        model: 'station-model',
        usage: { prompt_tokens: 3, completion_tokens: 5, total_tokens: 8 },
      },
    },
  });
  // The endpoint gets the model, the messages and the stream flag, but nothing about the session.
  assert.deepEqual(web.model.requests[0], { model: 'station-model', ...ask('一号泵在运行吗？'), stream: false });

  // The endpoint's message quotes the key. Both the reply and the stored conversation may show
  // only its first and last four characters.
  web.model.next.push({ status: 401, body: { error: { message: 'Incorrect API key provided: model-key-123456' } } });
  const refused = await web.send('POST', '/web/chat', { sessionId, ...ask('那二号呢？') });
  assert.deepEqual(refused, {
    status: 502,
    body: {
      code: 502,
      reason: 'llm_upstream_error',
      message: 'Incorrect API key provided: mode****3456',
      sessionId,
      title: '一号泵在运行吗？',
    },
  });
  // After a restart the messages can only come from the stored history. The failed turn is there
  // too, as an assistant message with empty text and an error.
  await web.restart();
  const { data } = (await web.get(`/web/sessions/${sessionId}`)).body;
  assert.deepEqual(
    data.messages.map(({ role, text, error }: Record<string, string>) => [role, text, error]),
    [
      ['user', '一号泵在运行吗？', undefined],
      ['assistant', '你说：一号泵在运行吗？', undefined],
      ['user', '那二号呢？', undefined],
      ['assistant', '', 'Incorrect API key provided: mode****3456'],
    ],
  );
});

test('whatever the endpoint answers, the page reads a clear sentence', async (t) => {
  const web = await startWebClient(t);
  const says = async (body: unknown = ask('hi')) => {
    const reply = (await web.send('POST', '/web/chat', body)).body;
    // An empty answer has to come through as '', which ?? keeps and || would replace with the
    // reason.
    return reply.data?.content ?? `${reply.reason} ${reply.message}`;
  };
  // The first reply is no JSON, so only its HTTP status can be told. The second has no content,
  // which counts as an empty answer and not as a fault.
  web.model.next.push({ status: 500, body: '<html>' }, { body: {} });
  assert.equal(await says(), 'llm_upstream_error 上游 HTTP 500');
  assert.equal(await says(), '');
  const many = (count: number, content = 'x') => ({ messages: Array(count).fill({ role: 'user', content }) });
  const badMessages = 'bad_messages messages 需为 1–40 条 {role, content}';
  // Both limits are met exactly: 40 messages of 800 characters make 32,000. One more message, or
  // 32,001 characters in a single one, is refused below.
  assert.equal(await says(many(40, 'x'.repeat(800))), `你说：${'x'.repeat(800)}`);
  assert.equal(await says(many(41)), badMessages);
  // A string goes out as the raw body, so this is valid JSON that holds no messages, while '{'
  // further down can't be parsed at all.
  assert.equal(await says('null'), badMessages);
  assert.equal(await says(ask('x', 'tool')), badMessages);
  assert.equal(await says(ask(1)), badMessages);
  assert.equal(await says('{'), 'bad_json 请求体不是合法 JSON');
  assert.equal(await says(`"${'x'.repeat(1 << 20)}"`), 'too_large 请求体过大');
  assert.equal(await says(ask('x'.repeat(32_001))), 'too_long 上下文过长（> 32000 字符）');
  for (const sessionId of ['abc', 'a/bcd', 'a.bcd']) {
    assert.equal(await says({ sessionId, ...ask('hi') }), 'bad_session_id 会话 id 不合法');
  }
});

test('an endpoint that never answers is not waited for', async (t) => {
  const web = await startWebClient(t, { WEB_LLM_TIMEOUT_MS: '300' });
  // The promise never settles, so only the timeout of 300 ms can end the request.
  web.model.next.push({ after: new Promise(() => {}) });
  const { status, body } = await web.send('POST', '/web/chat', ask('hi'));
  assert.deepEqual([status, body.reason], [502, 'llm_unreachable']);
  assert.match(body.message, /^大模型不可达：./);
  const { messages } = (await web.get(`/web/sessions/${body.sessionId}`)).body.data;
  // The question had already been stored under a session, so the failure is kept there in the same
  // words that the caller got.
  assert.equal(messages.at(-1).error, body.message);
});

test('without an endpoint there is no chat, and its history is still there', async (t) => {
  const web = await startWebClient(t, { WEB_LLM_KEY: '' });
  // The body is no JSON either, but the missing setup is reported, so that check comes before the
  // body is parsed.
  assert.deepEqual(await web.send('POST', '/web/chat', 'no JSON'), {
    status: 501,
    body: {
      code: 501,
      reason: 'web_llm_not_configured',
      message: 'Web 版尚未配置大模型（WEB_LLM_BASE / WEB_LLM_KEY）',
    },
  });
  const { data } = (await web.get('/config/model')).body;
  assert.deepEqual(data, { configured: false, model: 'station-model', base: new URL(web.model.url).host });
  assert.deepEqual((await web.get('/web/sessions')).body.data, { sessions: [] });
});

test('without a history the chat goes on', async (t) => {
  // /dev/null is a device and not a folder, so nothing can be created below it, whatever rights
  // the test runs with.
  const web = await startWebClient(t, { WEB_DATA_DIR: '/dev/null/chat' });
  const reply = (await web.send('POST', '/web/chat', ask('hi'))).body;
  assert.equal(reply.data.content, '你说：hi');
  assert.match(reply.sessionId, /^wc-/);
  // The reply still carries a session id, but kept: false tells the page that it can't be opened
  // again.
  assert.deepEqual([reply.title, reply.kept], ['', false]);
  const { status, body } = await web.get('/web/sessions');
  assert.deepEqual([status, body.reason], [503, 'history_unavailable']);
  await web.line(/本轮对话不落库/);
  // The chat and the list both failed to open the history, yet the warning is written once per
  // process.
  assert.equal(web.output.filter((line) => line.includes('本轮对话不落库')).length, 1);
});

test('conversations are named, listed and deleted', async (t) => {
  const web = await startWebClient(t);
  const { session } = (await web.send('POST', '/web/sessions', { title: ' 泵 ' })).body.data;
  const place = `/web/sessions/${session.id}`;
  const says = async (method: string, address: string, body?: unknown) => {
    const reply = await web.send(method, address, body);
    return [reply.status, reply.body.reason ?? reply.body.data];
  };
  assert.equal(session.title, '泵');
  // Creating a session under an id that exists returns it unchanged; the other title is ignored.
  assert.deepEqual(await says('POST', '/web/sessions', { id: session.id, title: '别的' }), [200, { session }]);
  // Runs of spaces shrink to one before the title is cut: 40 times three characters make 120, of
  // which the first 60 stay, the pair 20 times.
  const longName = '风  机'.repeat(40);
  const title = '风 机'.repeat(20);
  assert.deepEqual(await says('POST', `${place}/rename`, { title: longName }), [200, { id: session.id, title }]);
  assert.deepEqual(await says('POST', `${place}/rename`, { title: ' ' }), [400, 'title_required']);
  assert.deepEqual(await says('POST', '/web/sessions/wc-none/rename', { title: 'x' }), [404, 'session_not_found']);
  assert.deepEqual(await says('GET', '/web/sessions/%E0%A4%A'), [400, 'bad_session_id']);
  assert.deepEqual(await says('PUT', place), [405, 'method_not_allowed']);
  assert.deepEqual(await says('PUT', '/web/sessions'), [404, 'not_found']);
  const { sessions } = (await web.get('/web/sessions?limit=1000')).body.data;
  assert.deepEqual(Object.keys(sessions[0]), ['id', 'title', 'updatedAt', 'messageCount']);
  assert.deepEqual(await says('DELETE', place), [200, { deleted: session.id }]);
  assert.deepEqual(await says('DELETE', place), [404, 'session_not_found']);
  assert.deepEqual(await says('GET', place), [404, 'session_not_found']);
  const info = (await web.get('/web/history/info')).body.data;
  assert.deepEqual([info.backend, info.dir], ['sqlite', path.join(web.folder, 'var/web-chat')]);
  assert.ok(fs.existsSync(info.file));
});

test('an answer doesn’t bring back a conversation that was deleted meanwhile', async (t) => {
  const web = await startWebClient(t);
  // The gate holds the model's answer back until the conversation has been deleted.
  const gate = Promise.withResolvers<void>();
  const { session } = (await web.send('POST', '/web/sessions', {})).body.data;
  web.model.next.push({ after: gate.promise });
  const reply = web.send('POST', '/web/chat', { sessionId: session.id, ...ask('hi') });
  // Without this wait the deletion could come before the question had reached the model, and the
  // test would miss the case it is about.
  await until('the question', () => web.model.requests.length);
  assert.equal((await web.get(`/web/sessions/${session.id}`)).body.data.answering, true);
  await web.send('DELETE', `/web/sessions/${session.id}`);
  gate.resolve();
  // The caller still gets the answer; only the history must not take it in.
  assert.equal((await reply).body.data.content, '你说：hi');
  assert.deepEqual((await web.get('/web/sessions')).body.data.sessions, []);
});
