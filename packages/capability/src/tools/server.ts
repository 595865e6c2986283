/*
 * Turns input lines into requests and writes one line for each reply. methodsOf picks the work by
 * the method, and toolsOf passes a tool call on by its name to the user's question, the app tools
 * or the device tools. A handler returns a result, returns undefined or throws; answer makes a
 * reply, null or an error reply of it. A slow call does not hold up later ones, so replies can
 * overtake each other and are matched by id.
 */
import { asRecord, describeError, parseRecord, splitLines } from '#common';
import { callAppTool } from './apps.ts';
import { askUser } from './ask.ts';
import { CAP_OF, callDeviceTool } from './device.ts';
import { gatewayAt } from './gateway.ts';
import { fail, type ToolResult } from './result.ts';
import type { ToolSettings } from './settings.ts';
import { TOOLS } from './table.ts';

const METHOD_NOT_FOUND = -32601;
const INTERNAL_ERROR = -32603;

/**
 * Its code and message reach the client unchanged; any other error is sent as an internal error.
 */
class RpcError extends Error {
  readonly code: number;

  constructor(code: number, message: string) {
    super(message);
    this.code = code;
  }
}

/** Answers requests of the Model Context Protocol, one JSON text a line, until the input ends. */
export function serveTools(settings: ToolSettings, input: NodeJS.ReadableStream, output: NodeJS.WritableStream): void {
  const handle = methodsOf(settings);
  const lines = splitLines(async (line) => {
    const message = parseRecord(line);
    if (!message) return;
    const reply = await answer(message, handle);
    if (reply) output.write(`${lineOf(reply)}\n`);
  });
  input.on('data', lines.write);
  // Hands over a last line that has no line feed. Nothing here ends the process, so calls under
  // way can still write their replies.
  input.on('end', lines.end);
}

type Message = Record<string, unknown>;
/** Gives the result, or undefined for a message that gets no reply. */
type Handle = (method: unknown, params: Message) => unknown;

async function answer({ id, method, params }: Message, handle: Handle): Promise<object | null> {
  try {
    // Awaiting inside the try catches both what the handler throws at once and what a tool call
    // rejects with later.
    const result = await handle(method, asRecord(params));
    return result === undefined ? null : { jsonrpc: '2.0', id, result };
  } catch (error) {
    const known = error instanceof RpcError;
    const message = known ? error.message : `internal error: ${describeError(error)}`;
    return { jsonrpc: '2.0', id, error: { code: known ? error.code : INTERNAL_ERROR, message } };
  }
}

/** JSON leaves two characters as they are at which some readers end a line. */
function lineOf(reply: object): string {
  // Both characters can stand only inside strings here, where the escape means the same, so the
  // reader parses an equal value.
  return JSON.stringify(reply).replaceAll('\u2028', '\\u2028').replaceAll('\u2029', '\\u2029');
}

function methodsOf(settings: ToolSettings): Handle {
  const { app, onlyTools } = settings;
  const callTool = toolsOf(settings);
  return (method, params) => {
    switch (method) {
      case 'initialize':
        return {
          protocolVersion: '2024-11-05',
          capabilities: { tools: { listChanged: false } },
          serverInfo: { name: 'davudov-capability', version: '0.1.0' },
          instructions: `Tarnello 设备能力。当前应用 ${app}。查询设备状态前先 device_list 确认设备编码。生成应用后用 app_deliver 登记修订；不要声称已上架。需要用户在若干方案里选、确认写操作、或缺少关键前提信息时，调用 ask_user 弹面板（不要只用文字提问）。`,
        };
      case 'notifications/initialized':
      case 'notifications/cancelled':
        return undefined;
      case 'ping':
        return {};
      case 'tools/list':
        // The list keeps the order of TOOLS, not that of the settings, and a name unknown to TOOLS
        // adds nothing.
        return { tools: TOOLS.filter(({ name }) => onlyTools.length === 0 || onlyTools.includes(name)) };
      case 'tools/call':
        return callTool(params);
      default:
        throw new RpcError(METHOD_NOT_FOUND, `method not found: ${method}`);
    }
  };
}

function toolsOf(settings: ToolSettings): (params: Message) => Promise<ToolResult> {
  const { gatewayBase, jobId, onlyTools } = settings;
  const gateway = gatewayAt(gatewayBase);
  return async ({ name, arguments: given }) => {
    const args = asRecord(given);
    // Checked before the name is looked at further, so a tool that is not listed cannot be called
    // either. A missing name fails here too when the list is not empty.
    if (onlyTools.length > 0 && !onlyTools.includes(name as string)) {
      throw new RpcError(METHOD_NOT_FOUND, `tool not enabled in this plugin: ${name}`);
    }
    if (name === 'ask_user') return askUser(gateway, jobId, args);
    if (typeof name === 'string' && name.startsWith('app_')) return callAppTool(gateway, name, args);
    const capabilityId = CAP_OF.get(name);
    // An unknown name gives a failed result that the model can read, not a protocol error.
    return capabilityId ? callDeviceTool(settings, capabilityId, args) : fail(`未知工具：${name}`);
  };
}
