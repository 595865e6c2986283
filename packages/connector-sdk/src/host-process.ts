import { type ChildProcess, spawn } from 'node:child_process';
import type { Socket } from 'node:net';
import path from 'node:path';
import { describeError, endOf, isRecord, killTree, parseJson, splitLines } from '#common';
import type { DriverFault } from '#contracts/connectors';
import { passLog } from './log-limit.ts';

const PROGRAM = path.join(import.meta.dirname, 'host.ts');
/** A reply that never ends must not take this process's memory. */
const MAX_REPLY_BYTES = 64 << 20;

/** Why an operation of a packaged connector failed. */
export class ConnectorFailure extends Error implements DriverFault {
  override name = 'ConnectorFailure';
  readonly code: string;
  readonly httpStatus: number;
  readonly detail: unknown;

  constructor({ message, code, httpStatus, detail }: DriverFault) {
    super(message);
    this.code = code;
    this.httpStatus = httpStatus;
    this.detail = detail;
  }
}

export interface ConnectorHost {
  call(method: string, args: unknown[]): Promise<unknown>;
  /** Ends the process as soon as it has nothing to do. */
  retire(): void;
}

interface HostOptions {
  id: string;
  dir: string;
  env: NodeJS.ProcessEnv;
  timeoutMs: number;
}

interface Call {
  id: number;
  /** As it is sent. */
  line: string;
  settle(outcome: { result: unknown } | { fault: DriverFault }): void;
}

const running = new Set<ChildProcess>();
process.once('exit', () => {
  for (const child of running) killTree(child);
});

/**
 * The process of one connector, as seen from outside. It starts with the first call, works on one call at a time, and
 * is replaced with the next call when it has ended or hangs. No call is ever sent twice.
 */
export function connectorHost(options: HostOptions): ConnectorHost {
  const { id, timeoutMs } = options;
  const waiting = new Set<Call>();
  let child: ChildProcess | null = null;
  /** What the process is working on, also after the caller has given up. */
  let current: Call | null = null;
  let patience: NodeJS.Timeout | undefined;
  let retired = false;
  let calls = 0;

  function next(): void {
    if (current) return;
    const [call] = waiting;
    if (!call) {
      if (retired && child) drop(child, '已停用');
      return;
    }
    waiting.delete(call);
    current = call;
    child ??= start();
    patience = setTimeout(drop, 2 * timeoutMs, child, '长时间没有答复，已结束').unref();
    child.stdin?.write(call.line);
  }

  function start(): ChildProcess {
    const started = startHost(options, (line) => {
      const reply = parseJson(line);
      if (started === child && isRecord(reply) && reply.id === current?.id) finish(outcomeOf(reply));
    });
    started.on('error', (error) => drop(started, `无法启动：${describeError(error)}`));
    void endOf(started).then((status) => drop(started, `意外退出（状态 ${status ?? '—'}，详见服务日志）`));
    return started;
  }

  function finish(outcome: Parameters<Call['settle']>[0]): void {
    clearTimeout(patience);
    current?.settle(outcome);
    current = null;
    next();
  }

  /** Takes leave of a process, whatever state it is in. The call that it had may have been carried out. */
  function drop(ended: ChildProcess, reason: string): void {
    if (ended !== child) return;
    child = null;
    killTree(ended);
    const message = `连接器 ${id} 的进程${reason}`;
    finish({ fault: { message, code: 'connector_exited', httpStatus: 502, detail: null } });
  }

  async function call(method: string, args: unknown[]): Promise<unknown> {
    const callId = ++calls;
    const line = `${JSON.stringify({ id: callId, method, args })}\n`;
    return new Promise((resolve, reject) => {
      const settle: Call['settle'] = (outcome) => {
        clearTimeout(timer);
        if ('fault' in outcome) reject(new ConnectorFailure(outcome.fault));
        else resolve(outcome.result);
      };
      const entry: Call = { id: callId, line, settle };
      const timer = setTimeout(() => settle({ fault: lateFault(id, timeoutMs, waiting.delete(entry)) }), timeoutMs);
      waiting.add(entry);
      next();
    });
  }

  return {
    call,
    retire() {
      retired = true;
      next();
    },
  };
}

function startHost({ id, dir, env }: HostOptions, onLine: (line: string) => void): ChildProcess {
  const child = spawn(process.execPath, ['--disable-warning=MODULE_TYPELESS_PACKAGE_JSON', PROGRAM], {
    cwd: dir,
    env,
    detached: process.platform !== 'win32',
    windowsHide: true,
    stdio: 'pipe',
  });
  running.add(child);
  if (child.stderr) passLog(id, child.stderr, process.stderr);
  child.once('exit', () => running.delete(child));
  const lines = splitLines((line) => {
    size = 0;
    onLine(line);
  });
  let size = 0;
  child.stdout?.on('data', (chunk: Buffer) => {
    size += chunk.length;
    if (size > MAX_REPLY_BYTES) killTree(child);
    else lines.write(chunk);
  });
  child.stdin?.on('error', () => {}); // its end is told by the process
  // an idle connector doesn't keep this program alive; a call does, by its time limit
  child.unref();
  (child.stdin as Socket | null)?.unref();
  (child.stdout as Socket | null)?.unref();
  (child.stderr as Socket | null)?.unref();
  return child;
}

function outcomeOf(reply: Record<string, unknown>): Parameters<Call['settle']>[0] {
  if (reply.ok === true) return { result: reply.result };
  const { message, code, httpStatus, detail } = (isRecord(reply.error) ? reply.error : {}) as Partial<DriverFault>;
  return {
    fault: {
      message: message ?? '连接器没有说明原因',
      code: code ?? 'connector_error',
      httpStatus: httpStatus ?? 502,
      detail: detail ?? null,
    },
  };
}

function lateFault(id: string, timeoutMs: number, unsent: boolean): DriverFault {
  const httpStatus = 504;
  return unsent
    ? { message: `连接器 ${id} 正忙，请求没有发出`, code: 'connector_busy', httpStatus, detail: null }
    : { message: `连接器 ${id} 在 ${timeoutMs} 毫秒内没有答复`, code: 'connector_timeout', httpStatus, detail: null };
}
