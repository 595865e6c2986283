/*
 * Tests the tool server in two ways: as a child process under the protocol's own client, and
 * inside this process over a pair of streams. The child runs show what a real client sees: the
 * tool list, the limits of each plugin and the end of input. The in-process session sends raw
 * lines, so it can also send broken ones and watch the order of replies. Services are small local
 * HTTP servers, or addresses meant to fail.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import type { ServerResponse } from 'node:http';
import path from 'node:path';
import { PassThrough } from 'node:stream';
import { type TestContext, test } from 'node:test';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import { codeRoot, runChild } from '#common';
import { serve, until } from '#tests/support';
import { serveTools } from './server.ts';
import { readSettings } from './settings.ts';

const PROGRAM = path.join(codeRoot, 'packages/capability/bin/mcp-server.ts');
const PLUGINS = ['app-tools', 'ask-user', 'device-read', 'device-write'];

/** Starts a tool server as the agent does, under the protocol's own client. */
async function connect(t: TestContext, entry: string, env: Record<string, string> = {}): Promise<Client> {
  const client = new Client({ name: 'test', version: '1.0.0' });
  t.after(() => client.close());
  // Defaults that lead to no configured service. A test's own env is spread after them and can
  // replace either.
  const nowhere = { DAVUDOV_SERVICES_FILE: '/none', DAVUDOV_MOCK: 'http://127.0.0.1:9/' };
  const transport = {
    command: process.execPath,
    args: [entry],
    env: { ...nowhere, ...env },
    stderr: 'ignore' as const,
  };
  await client.connect(new StdioClientTransport(transport));
  return client;
}

const namesOf = async (client: Client) => (await client.listTools()).tools.map(({ name }) => name);

test('the official client lists every tool and calls one', async (t) => {
  const base = await serve(t, (_, res) => res.end('{"code":0,"data":{"count":0,"onlineCount":0,"devices":[]}}'));
  const client = await connect(t, PROGRAM, { DAVUDOV_MOCK: base, DAVUDOV_APP: 'pumps' });
  assert.deepEqual(client.getServerVersion(), { name: 'davudov-capability', version: '0.1.0' });
  assert.match(client.getInstructions()!, /当前应用 pumps。/);
  const manifests = PLUGINS.map((id) => path.join(codeRoot, 'plugins', id, 'manifest.json'));
  const shipped = manifests.flatMap((file) => JSON.parse(fs.readFileSync(file, 'utf8')).provides.tools);
  // Both sides are sorted because the manifests group the tools by plugin, while the server lists
  // them in table order.
  assert.deepEqual((await namesOf(client)).sort(), shipped.sort());
  const { content, isError } = await client.callTool({ name: 'device_list' });
  assert.deepEqual([content, isError], [[{ type: 'text', text: '共 0 台设备（在线 0）：\n' }], undefined]);
});

for (const id of PLUGINS) {
  test(`the plugin ${id} offers its own tools alone`, async (t) => {
    const folder = path.join(codeRoot, 'plugins', id);
    const { provides, runtime } = JSON.parse(fs.readFileSync(path.join(folder, 'manifest.json'), 'utf8'));
    const client = await connect(t, path.join(folder, runtime.mcp));
    // Nothing is sorted here: a manifest has to name its tools in the order in which the server
    // lists them.
    assert.deepEqual(await namesOf(client), provides.tools);
    // Picks a tool that this plugin lacks: device_list for the one that has app_list, app_list for
    // the others.
    const foreign = provides.tools.includes('app_list') ? 'device_list' : 'app_list';
    await assert.rejects(client.callTool({ name: foreign }), {
      code: -32601,
      message: new RegExp(`tool not enabled in this plugin: ${foreign}`),
    });
  });
}

interface Reply {
  id?: unknown;
  // biome-ignore lint/suspicious/noExplicitAny: a test states what it expects of the result
  result?: any;
  error?: { code: number; message: string };
}

/** The protocol without a process: lines in, replies out. */
function session(env: Record<string, string>) {
  const [input, output] = [new PassThrough(), new PassThrough({ encoding: 'utf8' })];
  const replies: Reply[] = [];
  // Parsing a chunk as one reply works because the server writes each reply and its line feed in a
  // single call.
  output.on('data', (line: string) => replies.push(JSON.parse(line)));
  serveTools(readSettings({ DAVUDOV_MOCK: 'http://127.0.0.1:9', ...env }), input, output);
  const send = (...messages: (object | string)[]) => {
    // Strings go out as they are, so that broken JSON can be sent. Lines end in CR LF to show that
    // the extra carriage return does no harm.
    for (const message of messages)
      input.write(`${typeof message === 'string' ? message : JSON.stringify(message)}\r\n`);
  };
  // Looks a reply up by its id, since calls may finish in another order than they were sent.
  const reply = (id: unknown) => until(`a reply to ${id}`, () => replies.find((one) => one.id === id));
  return { send, replies, reply };
}

test('each request gets its answer, and what is none is skipped', async () => {
  // The blanks and the empty entry fall away, which leaves three names. toString is among them to
  // show that a name which every object inherits is not taken for a tool.
  const { send, replies, reply } = session({ DAVUDOV_TOOLS: ' app_status ,, app_list,toString' });
  // None of these six gets a reply: the first five hold no JSON object, and the last is a
  // notification.
  send('', '  ', '{"id":', '[1]', '"ping"', { method: 'notifications/initialized' });
  send({ method: 'roots/list' }, { id: null, method: 'ping' });
  send({ id: 1, method: 'initialize', params: { protocolVersion: '2031-01-01' } });
  send({ id: 'two', method: 'tools/list' }, { id: 3, method: 'tools/call', params: { name: 'toString' } });
  send({ id: 4, method: 'tools/call' });
  // None of these requests waits for another service, so replies come in the order of sending and
  // id 4 is the last of the six.
  await reply(4);
  const [unknown, ping, initialized, listed, called, nameless] = replies;
  assert.equal(replies.length, 6);
  assert.deepEqual(unknown, { jsonrpc: '2.0', error: { code: -32601, message: 'method not found: roots/list' } });
  assert.deepEqual(ping, { jsonrpc: '2.0', id: null, result: {} });
  // The server names its own protocol version, whatever the client asked for.
  assert.equal(initialized!.result.protocolVersion, '2024-11-05');
  const names = listed!.result.tools.map((tool: { name: string }) => tool.name);
  assert.deepEqual([listed!.id, names], ['two', ['app_list', 'app_status']]);
  // toString is on the list of enabled names but leads to no tool, so the model gets a failed
  // result. The call without a name already fails at that list, with a protocol error.
  assert.deepEqual(called!.result, { content: [{ type: 'text', text: '未知工具：toString' }], isError: true });
  assert.match(nameless!.error!.message, /^tool not enabled in this plugin/);
});

test('calls run side by side, and a device service that is away is called so', async (t) => {
  // The gateway keeps this response open, so app_list stays unanswered until the test ends it.
  let held: ServerResponse | undefined;
  const base = await serve(t, (_, res) => {
    held = res;
  });
  // App tools ask the gateway at base, while device calls go to a data service address that
  // refuses them.
  const { send, replies, reply } = session({ DAVUDOV_MOCK: base, DAVUDOV_DATA_BASE: 'http://127.0.0.1:9' });
  send({ id: 1, method: 'tools/call', params: { name: 'app_list' } }, { id: 2, method: 'ping' });
  send({ id: 3, method: 'tools/call', params: { name: 'device_list' } });
  const { result } = await reply(3);
  assert.match(result.content[0].text, /^调用失败（unreachable）：数据资产服务不可达：./);
  assert.equal(result.isError, true);
  // Request 1 was sent first and is still missing here, so it has held up neither the ping nor the
  // device call.
  assert.deepEqual(
    replies.map(({ id }) => id),
    [2, 3],
  );
  (await until('the held request', () => held)).end('{"data":{"apps":[]}}');
  await reply(1);
});

test('what arrived before the input closed is still answered, whatever characters it holds', async (t) => {
  // The delay lets the input end while the call is still under way.
  const base = await serve(t, (_, res) => {
    setTimeout(() => res.end('{"apps":[{"name":"泵\u2028站"}]}'), 50);
  });
  const env = { DAVUDOV_MOCK: base, DAVUDOV_SERVICES_FILE: '/none' };
  // The second message has no line feed, so it is handled only when the input ends. U+2028 may
  // stand unescaped in a JSON string.
  const input = '{"id":"a\u2028b","method":"ping"}\n{"id":2,"method":"tools/call","params":{"name":"app_list"}}';
  const { code, stdout, stderr } = await runChild(process.execPath, [PROGRAM], { env, input });
  assert.equal(code, 0);
  assert.equal(stderr, `[davudov-mcp] ready  capability=${base} (mock) app=demo-app\n`);
  assert.ok(!stdout.includes('\u2028'), 'some readers end a line there');
  const [ping, listed] = stdout
    .trimEnd()
    .split('\n')
    .map((line) => JSON.parse(line));
  assert.equal(ping.id, 'a\u2028b');
  assert.match(listed.result.content[0].text, /^工作区 1 个应用：\n- 泵\u2028站（/);
});
