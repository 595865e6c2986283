// docker-command.ts <state folder> <arguments of `docker`>
import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import { readJson } from '#common/files';
import { appendLine } from '#common/json-lines';
import { isPortFree } from '#common/ports';
import { isAlive } from '#common/processes';
import type { Container } from './docker.ts';

const [state, command, ...args] = process.argv.slice(2) as [string, string, ...string[]];
appendLine(path.join(state, 'calls.jsonl'), { args: [command, ...args] });

const commands: Record<string, () => Promise<string> | string> = {
  version: () => (args.join(' ') === '--format {{.Server.Version}}' ? '27.1.0' : fail('unknown format')),
  run,
  inspect() {
    const { values, positionals } = parseArgs({
      args,
      options: { format: { type: 'string' } },
      allowPositionals: true,
    });
    const { id, pid } = find(positionals[0]!);
    const formats: Record<string, string> = { '{{.Id}}': id, '{{.State.Running}}': String(isAlive(pid)) };
    return formats[values.format!] ?? fail('template parsing error');
  },
  ps() {
    const { values } = parseArgs({
      args,
      options: { all: { type: 'boolean', short: 'a' }, filter: { type: 'string' }, format: { type: 'string' } },
    });
    const [, label] = /^label=(.+)$/.exec(values.filter ?? '') ?? fail('the double wants a label');
    return fs
      .globSync('*.json', { cwd: state })
      .map((file) => find(path.basename(file, '.json')))
      .filter(({ labels, pid }) => labels.includes(label!) && (values.all || isAlive(pid)))
      .map(({ name, pid }) =>
        values.format!.replace('{{.Names}}', name).replace('{{.Status}}', isAlive(pid) ? 'Up 2 seconds' : 'Exited (0)'),
      )
      .join('\n');
  },
  logs() {
    const { values, positionals } = parseArgs({ args, options: { tail: { type: 'string' } }, allowPositionals: true });
    const text = fs.readFileSync(logOf(find(positionals[0]!).name), 'utf8').trimEnd();
    process.stderr.write(`${text.split('\n').slice(-Number(values.tail)).join('\n')}\n`);
    return '';
  },
  async stop() {
    const { name, pid } = find(args[0]!);
    await end(pid, 'SIGTERM');
    return name;
  },
  async rm() {
    if (args[0] !== '-f') fail('the container may be running');
    const { name, pid } = find(args[1]!);
    await end(pid, 'SIGKILL');
    fs.rmSync(fileOf(name));
    return name;
  },
  commit() {
    const image = args[1] ?? '';
    find(args[0]!);
    if (!/^[a-z0-9_-]+:[\w.-]+$/.test(image)) fail(`invalid reference format: ${image}`);
    return `sha256:${randomBytes(32).toString('hex')}`;
  },
};

const output = await (commands[command] ?? (() => fail(`'${command}' is not a docker command`)))();
if (output) console.log(output);

async function run(): Promise<string> {
  const text = { type: 'string' } as const;
  const list = { type: 'string', multiple: true } as const;
  const end = args.findIndex((arg, at) => !arg.startsWith('-') && (at === 0 || !/^-(-.+|[pve])$/.test(args[at - 1]!)));
  const { values } = parseArgs({
    args: args.slice(0, end),
    options: {
      detach: { type: 'boolean', short: 'd' },
      name: text,
      label: list,
      memory: text,
      cpus: text,
      publish: { ...text, short: 'p' },
      volume: { ...text, short: 'v' },
      env: { ...list, short: 'e' },
      'env-file': text,
    },
  });
  const name = values.name ?? fail('the double wants a name');
  if (fs.existsSync(fileOf(name))) fail(`Conflict. The container name "/${name}" is already in use`);
  if (!values.detach || !/^\d+m$/.test(values.memory ?? '') || !(Number(values.cpus) > 0)) fail('invalid argument');
  const [, ...program] = args.slice(end); // behind the image
  const container: Container = {
    id: randomBytes(32).toString('hex'),
    name,
    labels: values.label ?? [],
    pid: 0,
    port: null,
  };
  if (values.volume) await startApp(container, program, values);
  else container.pid = start(name, program, {}, '/');
  fs.writeFileSync(fileOf(name), JSON.stringify(container));
  return container.id;
}

interface AppOptions {
  publish?: string;
  volume?: string;
  env?: string[];
  'env-file'?: string;
}

/** Within a container the folder is called `/app` and the port 8080; here both have their outer names. */
async function startApp(container: Container, program: string[], options: AppOptions): Promise<void> {
  const [, folder] = /^(\/.+):\/app:ro$/.exec(options.volume ?? '') ?? fail('invalid volume');
  const [, port] = /^127\.0\.0\.1:(\d+):8080$/.exec(options.publish ?? '') ?? fail('invalid port');
  if (!(await isPortFree(Number(port)))) fail(`Bind for 127.0.0.1:${port} failed: port is already allocated`);
  const fromFile = options['env-file'] ? fs.readFileSync(options['env-file'], 'utf8').split('\n') : [];
  const given = [...fromFile, ...(options.env ?? [])].filter((line) => line.includes('='));
  const env = Object.fromEntries(given.map((line) => [line.split('=', 1)[0]!, line.slice(line.indexOf('=') + 1)]));
  if (env.PORT !== '8080' || env.HOST !== '0.0.0.0') fail('nothing would answer at the published port');
  const outside = (text: string) => text.replace(/^\/app(?=\/|$)/, folder!);
  const inside = { ...env, PORT: port, HOST: '127.0.0.1', STATE_DIR: outside(env.STATE_DIR ?? '') };
  container.port = Number(port);
  container.pid = start(container.name, program.map(outside), inside, folder!);
}

/** A container inherits nothing. */
function start(name: string, program: string[], env: Record<string, string | undefined>, cwd: string): number {
  const log = fs.openSync(logOf(name), 'w');
  const own = { PATH: `${path.dirname(process.execPath)}:/usr/bin:/bin`, ...env };
  const child = spawn(program[0]!, program.slice(1), { cwd, env: own, detached: true, stdio: ['ignore', log, log] });
  child.unref();
  return child.pid ?? fail(`exec: "${program[0]}": executable file not found`);
}

function find(name: string): Container {
  return readJson<Container | null>(fileOf(name), null) ?? fail(`No such container: ${name}`);
}

async function end(pid: number, signal: NodeJS.Signals): Promise<void> {
  if (isAlive(pid)) process.kill(-pid, signal);
  for (let n = 0; isAlive(pid); n++) {
    if (n === 500) process.kill(-pid, 'SIGKILL');
    await wait(20);
  }
}

function fileOf(name: string): string {
  return path.join(state, `${name}.json`);
}

function logOf(name: string): string {
  return path.join(state, `${name}.log`);
}

function fail(message: string): never {
  console.error(`Error response from daemon: ${message}`);
  process.exit(1);
}
