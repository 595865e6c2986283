/*
 * Starts the agent as a real process for the tests and turns what it prints into a `Run`.
 * `agentBench` sets up a scripted model and two temporary folders, and `start` spawns the program
 * there, pointed at that model. Output gathers while the process lives: `sofar` reads it at any
 * time and `ended` reads it once the process is over, both through `readRun`. `serverRow` writes
 * the patch that adds a tool server to such a run.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import type { TestContext } from 'node:test';
import { endOf, killTree } from '#common';
import type { AgentLine } from '#contracts/agent-runtime';
import { type ModelStep, modelScript, type ScriptedModel, startModel } from '#tests/doubles/model';
import { tempDir } from '#tests/support';

export const ENTRY = path.join(import.meta.dirname, 'main.mjs');

/**
 * A string is sent as it is, a list as a script: each item is one reply, and an inner list puts
 * several steps into one reply.
 */
type Message = string | (ModelStep | ModelStep[])[];

export interface Bench {
  model: ScriptedModel;
  workspace: string;
  home: string;
  run(message: Message, options?: RunOptions): Promise<Run>;
  start(message: Message, options?: RunOptions): Started;
  /** What the model was told last, each message as its role and its texts. */
  told(): [string, ...string[]][];
}

interface RunOptions {
  session?: string;
  patch?: string;
  env?: Record<string, string>;
}

interface Started {
  child: ChildProcess;
  /** What it has said so far. */
  sofar(): Run;
  /**
   * Fulfilled whatever the exit code, so a failing run is judged by `code` and `stderr`.
   */
  ended: Promise<Run>;
}

export interface Run {
  /**
   * Null while the process runs, and also when a signal ended it.
   */
  code: number | null;
  stderr: string;
  lines: AgentLine[];
  sessionId: string;
  answer: string;
  /** Each tool call with the beginning of its result. */
  results: string[];
}

/** The agent runtime as a program, with folders of the test's own and a scripted model. */
export async function agentBench(t: TestContext): Promise<Bench> {
  const model = await startModel(t);
  const workspace = tempDir(t);
  const home = tempDir(t);
  const start: Bench['start'] = (message, { session, patch, env } = {}) => {
    const args = [ENTRY, '--profile', 'headless'];
    // The file has the same name for every run of a bench, so runs with different patches must not
    // overlap.
    if (patch) {
      const file = path.join(home, 'test.patch.yml');
      fs.writeFileSync(file, patch);
      args.push('--patch', file);
    }
    if (session) args.push('--session-id', session);
    args.push('--json', typeof message === 'string' ? message : modelScript(...message));
    // what the user's own shell is told to do at its start is none of a test's
    const settings = { DEEPSEEK_BASE_URL: model.url, DEEPSEEK_API_KEY: 'key', DSH_HOME: home, HOME: home, ...env };
    // `detached` gives the program a process group of its own on POSIX systems, so a test can
    // address the group by the child's pid.
    const child = spawn(process.execPath, args, {
      cwd: workspace,
      env: { ...process.env, ...settings },
      stdio: ['ignore', 'pipe', 'pipe'],
      detached: true,
    });
    t.after(() => killTree(child));
    const output = { stdout: '', stderr: '' };
    for (const name of ['stdout', 'stderr'] as const) {
      // Decoding in the stream keeps a character whole when its bytes arrive in two chunks.
      child[name].setEncoding('utf8').on('data', (text: string) => {
        output[name] += text;
      });
    }
    const sofar = () => readRun(child.exitCode, output.stdout, output.stderr);
    return { child, sofar, ended: endOf(child).then(sofar) };
  };
  return {
    model,
    workspace,
    home,
    start,
    run: (message, options) => start(message, options).ended,
    told: () =>
      model.requests.at(-1)!.body.messages.map(({ role, content }) => {
        return [role, ...(typeof content === 'string' ? [content] : content.map((block) => block.text ?? block.type))];
      }),
  };
}

function readRun(code: number | null, stdout: string, stderr: string): Run {
  // What follows the last line break is dropped: an empty string after a complete line, or a line
  // still being written, which `sofar` may meet and which would not parse. Every complete line
  // must be JSON, or this throws.
  const lines: AgentLine[] = stdout
    .split('\n')
    .slice(0, -1)
    .map((line) => JSON.parse(line));
  const of = <T extends AgentLine['type']>(type: T) =>
    lines.filter((line): line is Extract<AgentLine, { type: T }> => line.type === type);
  // The answer is joined from the `text` lines and not taken from `final`, so it holds what was
  // said even when the run failed.
  return {
    code,
    stderr,
    lines,
    sessionId: of('session')[0]?.sessionId ?? '',
    answer: of('text')
      .map((line) => line.text)
      .join(''),
    results: of('tool_result').map(({ status, result }) => `${status}: ${result}`),
  };
}

interface ServerProgram {
  file?: string;
  callLimitMs?: number;
}

/** A patch that adds a tool server; without a file of its own, the tests' own. */
export function serverRow(
  id: string,
  env: Record<string, string> = {},
  { file = 'servers.fixture.ts', callLimitMs = 60_000 }: ServerProgram = {},
): string {
  // JSON is valid YAML here, so the quoted `k:1` stays a string. The server's path is absolute
  // because the agent runs in the workspace and not in this folder.
  return `
- insert:
    - id: mcp-${id}
      name: '@vererivi-ru/der-mcp-client'
      config:
        serverName: davudov-${id}
        transport: stdio
        command: ${process.execPath}
        args: [${path.resolve(import.meta.dirname, 'tools', file)}]
        env: ${JSON.stringify({ FIXTURE_KEY: 'k:1', ...env })}
        toolCallTimeoutMs: ${callLimitMs}`;
}
