import { spawn } from 'node:child_process';
import { setTimeout as wait } from 'node:timers/promises';
import { stripVTControlCharacters } from 'node:util';
import { decodeText } from '#common/encodings';
import { endOf, killTree, splitLines } from '#common/processes';
import { cutPoints, isRecord, parseJson } from '#common/text';
import { beforeEnd } from '../../ending.ts';

/** For a server to end by itself once its input has. */
const END_LIMIT_MS = 1000;
const COMPLAINT_BYTES = 2000;

export interface ServerCommand {
  command: string;
  args?: string[];
  env?: Record<string, string>;
}

export type Message = Record<string, unknown>;

/** A tool server that runs: it takes and gives one message a line. */
export interface ServerProcess {
  /** What it says meanwhile waits until it is listened to. */
  start(): Promise<void>;
  send(message: Message): void;
  close(): Promise<void>;
  onmessage?: (message: Message) => void;
  onclose?: () => void;
  /** The first things that it wrote beside its messages, on one line: why it doesn't start, as a rule. */
  complaint(): string;
}

export function startServer({ command, args = [], env }: ServerCommand): ServerProcess {
  const { DEEPSEEK_API_KEY: _, ...inherited } = process.env; // what a tool says is shown and stored
  const child = spawn(command, args, { env: { ...inherited, ...env }, windowsHide: true });
  const running = new Promise((resolve, reject) => child.once('spawn', resolve).once('error', reject));
  running.catch(() => {}); // whoever listens is told
  const ended = endOf(child);
  const forget = beforeEnd(() => killTree(child)); // not every server ends with its input
  void ended.then(forget);
  child.stdin.on('error', () => {}); // nothing more can be sent once it has ended, of which `onclose` tells
  const said: Buffer[] = [];
  let size = 0;
  child.stderr.on('data', (piece: Buffer) => {
    if (size < COMPLAINT_BYTES) said.push(piece);
    size += piece.length;
  });

  const server: ServerProcess = {
    async start() {
      await running;
      const lines = splitLines((line) => {
        const message = parseJson(line); // some servers greet people first
        if (isRecord(message)) server.onmessage?.(message);
      });
      child.stdout.on('data', lines.write);
      void ended.then(() => server.onclose?.());
    },
    send(message) {
      child.stdin.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);
    },
    async close() {
      child.stdin.end();
      await Promise.race([ended, wait(END_LIMIT_MS)]);
      killTree(child);
    },
    complaint() {
      const text = stripVTControlCharacters(decodeText(Buffer.concat(said)));
      return cutPoints(text.replace(/\s+/g, ' ').trim(), 500, '…');
    },
  };
  return server;
}
