// Runs one connector: loads its entry and carries out one request after the other, each a line of JSON on standard
// input. Standard output belongs to the replies.
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { format } from 'node:util';
import { isFile } from '#common/files';
import { splitLines } from '#common/processes';
import { asRecord, isRecord, parseJson } from '#common/text';

type Driver = Record<string, unknown>;

const BAD_ENTRY = 2;
const NOT_LOADED = 3;
const PARENT_CHECK_MS = 1000;

endWithParent();
const reply = claimOutput();
await serve(await loadDriver());

/** Sends whatever a connector prints to standard error, and gives the one way that still leads to standard output. */
function claimOutput(): (line: string) => Promise<void> {
  const { stdout, stderr } = process;
  const write = stdout.write.bind(stdout);
  stdout.on('error', () => process.exit()); // nobody is left to reply to
  stderr.on('error', () => {}); // a full disk costs no more than the log
  stdout.write = stderr.write.bind(stderr) as typeof stdout.write;
  const redirect = (plain: (...args: unknown[]) => unknown, _self: unknown, [fd, ...rest]: unknown[]) =>
    plain(fd === stdout.fd ? stderr.fd : fd, ...rest);
  for (const name of ['write', 'writeSync', 'writev', 'writevSync'] as const) {
    Object.assign(fs, { [name]: new Proxy(fs[name] as never, { apply: redirect }) }); // loggers pass by the stream
  }
  syncBuiltinESMExports();
  return (line) => new Promise((resolve) => write(`${line}\n`, () => resolve()));
}

async function loadDriver(): Promise<Driver> {
  let created: unknown;
  try {
    const entry = await import(pathToFileURL(entryFile()).href);
    const factory = entry.createDriver ?? entry.default?.createDriver ?? entry.default;
    if (typeof factory !== 'function') return leave(BAD_ENTRY, '入口必须导出 createDriver(config)');
    created = await factory(asRecord(parseJson(process.env.CONNECTOR_CONFIG || '{}')));
  } catch (error) {
    return leave(NOT_LOADED, `连接器加载失败：${error instanceof Error ? (error.stack ?? error.message) : error}`);
  }
  if (typeof created !== 'object' || created === null) return leave(BAD_ENTRY, 'createDriver 必须返回对象');
  return created as Driver;
}

/** The entry may be named without its extension, as `index` is. */
function entryFile(): string {
  const named = path.resolve(process.env.CONNECTOR_ENTRY || 'index');
  return ['', '.js', '.mjs', '.cjs', '.ts'].map((ending) => named + ending).find(isFile) ?? named;
}

function leave(status: number, message: string): Promise<never> {
  return new Promise(() => process.stderr.write(`[lconn-host] ${message}\n`, () => process.exit(status)));
}

async function serve(driver: Driver): Promise<void> {
  const arrived: string[] = [];
  const lines = splitLines((line) => arrived.push(line));
  const answerAll = async () => {
    for (const line of arrived.splice(0)) {
      const request = parseJson(line);
      if (isRecord(request)) await reply(await answer(driver, request));
    }
  };
  for await (const chunk of process.stdin) {
    lines.write(chunk);
    await answerAll();
  }
  lines.end();
  await answerAll();
}

async function answer(driver: Driver, { id, method, args }: Record<string, unknown>): Promise<string> {
  try {
    const result = await operation(driver, String(method))(...(Array.isArray(args) ? args : []));
    return JSON.stringify({ id, ok: true, result });
  } catch (fault) {
    const { message, code, httpStatus, detail } = (fault ?? {}) as Record<string, unknown>;
    const error = {
      message: writable(message) ?? format('%s', fault),
      // the platform's own errors, such as that of a time limit, have a number there
      code: (fault instanceof DOMException ? null : writable(code)) ?? 'connector_error',
      httpStatus: writable(httpStatus) ?? 502,
      detail: writable(detail) ?? null,
    };
    return JSON.stringify({ id, ok: false, error });
  }
}

/** Null for what has no JSON form, such as another server's reply that an author hands on as the reason. */
function writable(value: unknown): unknown {
  try {
    return JSON.stringify(value) === undefined ? null : value;
  } catch {
    return null;
  }
}

function operation(driver: Driver, method: string): (...args: unknown[]) => unknown {
  const found = method in Object.prototype ? undefined : driver[method];
  if (typeof found === 'function') return found.bind(driver);
  throw Object.assign(new Error(`未知方法：${method}`), { code: 'bad_method', httpStatus: 400 });
}

/** A connector that hangs, or keeps connections open, would outlive a service that was killed. */
function endWithParent(): void {
  const parent = process.ppid;
  setInterval(() => process.ppid !== parent && process.exit(), PARENT_CHECK_MS).unref();
}
