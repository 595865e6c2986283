import { setTimeout as wait } from 'node:timers/promises';
import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import type { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import { killTree } from '#common/processes';
import { describeError, recordsIn } from '#common/text';
import { beforeEnd } from '../ending.ts';
import type { Row } from '../profile.ts';
import type { Tool, Toolbox } from './tool.ts';

const START_LIMIT_MS = 20_000;
/** For the servers to end by themselves once their input has. */
const END_LIMIT_MS = 1000;

interface ServerConfig {
  serverName: string;
  command: string;
  args?: string[];
  env?: Record<string, string>;
  toolCallTimeoutMs?: number;
}

/** Starts the tool servers that rows name, side by side. */
export async function startServers(rows: Row[]): Promise<Toolbox> {
  const clients: Client[] = [];
  const failures: string[] = [];
  const tools = await Promise.all(
    rows.map((row) =>
      connect(row, clients).catch((error) => {
        failures.push(`${row.id}: ${describeError(error)}`);
        return [];
      }),
    ),
  );
  // one that stays is ended with this process
  const close = async () =>
    void (await Promise.race([Promise.allSettled(clients.map((client) => client.close())), wait(END_LIMIT_MS)]));
  return { tools: tools.flat(), failures, close };
}

async function connect(row: Row, clients: Client[]): Promise<Tool[]> {
  const config = row.config as unknown as ServerConfig;
  const [{ Client }, { StdioClientTransport }] = await Promise.all([
    import('@modelcontextprotocol/sdk/client/index.js'),
    import('@modelcontextprotocol/sdk/client/stdio.js'),
  ]);
  const client = new Client({ name: 'tarnello-agent', version: '1.0.0' });
  clients.push(client);
  const env = { ...process.env, ...config.env } as Record<string, string>;
  const { command, args } = config;
  const server = new StdioClientTransport({ command, args, env, stderr: 'ignore' });
  endWithThisProcess(server);
  await client.connect(server, { timeout: START_LIMIT_MS });
  const { tools } = await client.listTools({}, { timeout: START_LIMIT_MS });
  const distinct = new Map(tools.map((tool) => [tool.name, tool])); // two of one name would be refused with all others
  return [...distinct.values()].map(({ name, description = '', inputSchema }) => ({
    name: `mcp__${config.serverName}__${name}`,
    description,
    input_schema: inputSchema,
    run: async (input) => {
      const result = await client.callTool({ name, arguments: input }, undefined, {
        timeout: config.toolCallTimeoutMs ?? 30_000,
      });
      const text = textOf(result.content);
      if (result.isError) throw new Error(text);
      return text;
    },
  }));
}

/** A server holds the turn's keys, and not every one ends with its input. */
function endWithThisProcess(server: StdioClientTransport): void {
  const start = server.start.bind(server);
  server.start = async () => {
    await start();
    const pid = server.pid!;
    const kill = (signal?: NodeJS.Signals | number) => process.kill(pid, signal);
    const forget = beforeEnd(() => killTree({ pid, exitCode: null, signalCode: null, kill }));
    const closed = server.onclose;
    server.onclose = () => {
      forget();
      closed?.();
    };
  };
}

/** The model takes text alone; of anything else it learns the kind. */
function textOf(content: unknown): string {
  return recordsIn(content)
    .map((part) => (typeof part.text === 'string' ? part.text : `[${part.type}]`))
    .join('\n');
}
