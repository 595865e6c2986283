import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js';

// A tool server with one tool. It answers with what it was given, fails for "fail" and never answers "wait".
const server = new Server({ name: 'fixture', version: '1.0.0' }, { capabilities: { tools: {} } });
server.setRequestHandler(ListToolsRequestSchema, () => ({
  tools: [{ name: 'look', description: 'looks', inputSchema: { type: 'object' as const } }],
}));
server.setRequestHandler(CallToolRequestSchema, async ({ params }) => {
  const what = String(params.arguments?.what);
  if (what === 'wait') await new Promise(() => {});
  const text = `${what} ${process.env.FIXTURE_KEY}`;
  return { content: [{ type: 'text', text }], isError: what === 'fail' };
});
await server.connect(new StdioServerTransport());
