import readline from 'node:readline';

// A tool server that answers with what it was given, fails for "fail" and never answers "wait". FIXTURE_TOOLS names its
// tools, FIXTURE_MEMBER a member of their input; the tool "strange" is described as no library would. It lists one tool
// at a time, and offers those of FIXTURE_OPENED only after a call for "open". With FIXTURE_STAYS it doesn't end with
// its input.
const {
  FIXTURE_TOOLS = 'look',
  FIXTURE_OPENED = '',
  FIXTURE_MEMBER = 'what',
  FIXTURE_STAYS,
  FIXTURE_KEY,
} = process.env;
const STRANGE = { description: null, inputSchema: { required: null }, outputSchema: { $ref: '#/nowhere' } };
const names = FIXTURE_TOOLS.split(',');
if (FIXTURE_STAYS) {
  process.on('SIGTERM', () => {});
  setInterval(() => {}, 60_000);
}

console.log('The fixture looks at pumps.');
for await (const line of readline.createInterface({ input: process.stdin })) {
  const { id, method, params } = JSON.parse(line);
  const what = params?.arguments?.what;
  if (what === 'open') {
    names.push(...FIXTURE_OPENED.split(','));
    say({ method: 'notifications/tools/list_changed' });
  }
  if (id !== undefined && what !== 'wait') say({ id, result: resultOf(method, params) });
}

function resultOf(method: string, params: { arguments?: { what?: string }; cursor?: string }): object {
  if (method === 'tools/list') {
    const at = Number(params.cursor ?? 0);
    return { tools: [describe(names[at]!)], nextCursor: at + 1 < names.length ? String(at + 1) : undefined };
  }
  if (method === 'tools/call') {
    const what = params.arguments?.what;
    const text = what === 'pid' ? String(process.pid) : `${what} ${FIXTURE_KEY}`;
    return { content: [{ type: 'text', text }], isError: what === 'fail' };
  }
  const serverInfo = { name: 'fixture', version: '1.0.0' };
  return { protocolVersion: '2025-06-18', capabilities: { tools: {} }, serverInfo };
}

function describe(name: string): object {
  if (name === 'strange') return { name, ...STRANGE };
  return { name, description: 'looks', inputSchema: { type: 'object', properties: { [FIXTURE_MEMBER]: {} } } };
}

function say(message: object): void {
  console.log(JSON.stringify({ jsonrpc: '2.0', ...message }));
}
