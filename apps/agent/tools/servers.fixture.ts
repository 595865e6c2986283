import readline from 'node:readline';

// A tool server that answers with what it was given, fails for "fail" and never answers "wait". FIXTURE_TOOLS names its
// tools, FIXTURE_MEMBER a member of their input. With FIXTURE_STAYS it doesn't end with its input.
const { FIXTURE_TOOLS = 'look', FIXTURE_MEMBER = 'what', FIXTURE_STAYS, FIXTURE_KEY } = process.env;
const inputSchema = { type: 'object', properties: { [FIXTURE_MEMBER]: {} } };
const tools = FIXTURE_TOOLS.split(',').map((name) => ({ name, description: 'looks', inputSchema }));
if (FIXTURE_STAYS) {
  process.on('SIGTERM', () => {});
  setInterval(() => {}, 60_000);
}

for await (const line of readline.createInterface({ input: process.stdin })) {
  const { id, method, params } = JSON.parse(line);
  const what = params?.arguments?.what;
  if (id !== undefined && what !== 'wait') answer(id, resultOf(method, what));
}

function resultOf(method: string, what: string): object {
  if (method === 'tools/list') return { tools };
  if (method === 'tools/call') {
    const text = what === 'pid' ? String(process.pid) : `${what} ${FIXTURE_KEY}`;
    return { content: [{ type: 'text', text }], isError: what === 'fail' };
  }
  const serverInfo = { name: 'fixture', version: '1.0.0' };
  return { protocolVersion: '2025-06-18', capabilities: { tools: {} }, serverInfo };
}

function answer(id: number, result: object): void {
  console.log(JSON.stringify({ jsonrpc: '2.0', id, result }));
}
