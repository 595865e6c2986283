import readline from 'node:readline';

// A tool server with one tool. It answers with what it was given, fails for "fail" and never answers "wait".
const look = { name: 'look', description: 'looks', inputSchema: { type: 'object' } };

for await (const line of readline.createInterface({ input: process.stdin })) {
  const { id, method, params } = JSON.parse(line);
  const what = params?.arguments?.what;
  if (id !== undefined && what !== 'wait') answer(id, resultOf(method, what));
}

function resultOf(method: string, what: string): object {
  if (method === 'tools/list') return { tools: [look] };
  if (method === 'tools/call') {
    return { content: [{ type: 'text', text: `${what} ${process.env.FIXTURE_KEY}` }], isError: what === 'fail' };
  }
  const serverInfo = { name: 'fixture', version: '1.0.0' };
  return { protocolVersion: '2025-06-18', capabilities: { tools: {} }, serverInfo };
}

function answer(id: number, result: object): void {
  console.log(JSON.stringify({ jsonrpc: '2.0', id, result }));
}
