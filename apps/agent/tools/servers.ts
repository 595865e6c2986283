/*
 * Turns started tool servers into one toolbox for a turn. Each server is greeted, then asked for
 * its tools, and each tool keeps a way back to its server through the same `ask`. A server that
 * fails on the way adds a line to `failures` instead of rejecting, so the others still count.
 */
import { describeError } from '#common/text';
import { textOfAnswer } from './servers/answer.ts';
import { type Ask, meet } from './servers/client.ts';
import { listTools } from './servers/listing.ts';
import type { ServerProcess } from './servers/process.ts';
import type { StartedServer } from './servers/start.ts';
import type { Tool, Toolbox, Workspace } from './tool.ts';

const START_LIMIT_MS = 20_000;

/** What the tool servers of a turn offer. */
export async function toolsOfServers(started: StartedServer[], workspace: Workspace): Promise<Toolbox> {
  const servers: ServerProcess[] = [];
  const failures: string[] = [];
  const tools = await Promise.all(
    started.map(async ({ id, config, process }) => {
      try {
        const server = await process;
        // Noted before the greeting, so that `close` also ends a server that started but then
        // fails to answer or list its tools.
        servers.push(server);
        return await toolsOf(server, config, workspace);
      } catch (error) {
        failures.push(`${id}: ${describeError(error)}`);
        return [];
      }
    }),
  );
  const close = async () => void (await Promise.all(servers.map((server) => server.close())));
  return { tools: tools.flat(), failures, close };
}

async function toolsOf(server: ServerProcess, config: StartedServer['config'], workspace: Workspace): Promise<Tool[]> {
  const known = new Set<string>(); // two of one name would be refused with all others
  const newTools = async (): Promise<Tool[]> => {
    const described = await listTools((params) => ask('tools/list', params, START_LIMIT_MS));
    return described.flatMap(({ name, ...description }) => {
      if (known.has(name)) return [];
      // Kept across listings, so a later one yields only what is new: after `look, strange`, a
      // list of `look, strange, valves` gives `valves` alone.
      known.add(name);
      return { name: `mcp__${config.serverName}__${name}`, ...description, run: (input) => call(name, input), opened };
    });
  };
  const call = async (name: string, input: object): Promise<string> => {
    const answer = await ask('tools/call', { name, arguments: input }, config.toolCallTimeoutMs ?? 30_000);
    const text = textOfAnswer(answer, workspace);
    if (answer.isError) throw new Error(text);
    return text;
  };
  let isChanged = false;
  const hear = (notice: string) => {
    isChanged ||= notice === 'notifications/tools/list_changed';
  };
  const opened = async (): Promise<Tool[]> => {
    if (!isChanged) return [];
    // Cleared before asking, so a notice that comes in during the listing leads to another one
    // after the next call.
    isChanged = false;
    return newTools().catch(() => []); // the call itself went well
  };

  let ask: Ask;
  try {
    ask = await meet(server, START_LIMIT_MS, hear);
    return await newTools();
  } catch (error) {
    throw new Error(`${describeError(error)} ${server.complaint()}`.trim());
  }
}
