// docker-command.ts <state folder> <arguments of `docker`>
import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import { readJson, replaceFile } from '#common/files';
import { appendLine } from '#common/json-lines';
import { isPortFree } from '#common/ports';
import { isAlive } from '#common/processes';
import { AWAY, BY_ENGINE, type Container } from './docker-state.ts';

/** As long as the image that a container is copied into takes to write. */
const COPY_MS = 1000;

const [state, command, ...args] = process.argv.slice(2) as [string, string, ...string[]];
appendLine(path.join(state, 'calls.jsonl'), { args: [command, ...args] });

if (fs.existsSync(path.join(state, AWAY)) && !process.env[BY_ENGINE]) {
  console.error('Cannot connect to the Docker daemon at unix:///var/run/docker.sock. Is the docker daemon running?');
  process.exit(1);
}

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
    const { name, pid, init } = find(args[0]!);
    await end(pid, init ? 'SIGTERM' : null);
    return name;
  },
  start() {
    const container = find(args[0]!);
    keep({ ...container, pid: launch(container) });
    return container.name;
  },
  update() {
    const [option, policy = '', name = ''] = args;
    if (option !== '--restart' || !/^(always|no)$/.test(policy)) fail('the double knows one way to return');
    keep({ ...find(name), returns: policy === 'always' });
    return name;
  },
  async rm() {
    if (args[0] !== '-f') fail('the container may be running');
    const { name, pid } = find(args[1]!);
    await end(pid, 'SIGKILL');
    fs.rmSync(fileOf(name));
    return name;
  },
  async commit() {
    const goesOn = args[0] === '--pause=false';
    const [name, image = ''] = goesOn ? args.slice(1) : args;
    const { pid } = find(name!);
    if (!/^[a-z0-9_-]+:[\w.-]+$/.test(image)) fail(`invalid reference format: ${image}`);
    if (!goesOn && isAlive(pid)) {
      process.kill(-pid, 'SIGSTOP');
      await wait(COPY_MS);
      process.kill(-pid, 'SIGCONT');
    }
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
      init: { type: 'boolean' },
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
  const name = values.name ?? refuse('the double wants a name');
  if (fs.existsSync(fileOf(name))) refuse(`Conflict. The container name "/${name}" is already in use`);
  if (!values.detach || !/^\d+m$/.test(values.memory ?? '')) refuse('invalid argument');
  if (Number.parseInt(values.memory!, 10) < 6) refuse('Minimum memory limit allowed is 6MB.');
  const most = os.cpus().length;
  if (!(Number(values.cpus) >= 0.01 && Number(values.cpus) <= most)) {
    refuse(`Range of CPUs is from 0.01 to ${most}.00, as there are only ${most} CPUs available`);
  }
  const [, ...program] = args.slice(end); // behind the image
  const container: Container = {
    id: randomBytes(32).toString('hex'),
    name,
    labels: values.label ?? [],
    init: values.init ?? false,
    returns: false,
    pid: 0,
    port: null,
    program,
    env: {},
    folder: '',
    inode: 0,
  };
  if (values.volume) await mountApp(container, values);
  container.pid = launch(container);
  keep(container);
  return container.id;
}

interface AppOptions {
  publish?: string;
  volume?: string;
  env?: string[];
  'env-file'?: string;
}

/** Within a container the folder is called `/app` and the port 8080; here both have their outer names. */
async function mountApp(container: Container, options: AppOptions): Promise<void> {
  const [, folder] = /^(\/.+):\/app:ro$/.exec(options.volume ?? '') ?? refuse('invalid volume');
  const [, port] = /^127\.0\.0\.1:(\d+):8080$/.exec(options.publish ?? '') ?? refuse('invalid port');
  if (!(await isPortFree(Number(port)))) refuse(`Bind for 127.0.0.1:${port} failed: port is already allocated`);
  const fromFile = options['env-file'] ? fs.readFileSync(options['env-file'], 'utf8').split('\n') : [];
  const given = [...fromFile, ...(options.env ?? [])].filter((line) => line.includes('='));
  const env = Object.fromEntries(given.map((line) => [line.split('=', 1)[0]!, line.slice(line.indexOf('=') + 1)]));
  if (env.PORT !== '8080' || env.HOST !== '0.0.0.0') refuse('nothing would answer at the published port');
  const outside = (text: string) => text.replace(/^\/app(?=\/|$)/, folder!);
  Object.assign(container, {
    port: Number(port),
    program: container.program.map(outside),
    env: { ...env, PORT: port, HOST: '127.0.0.1', STATE_DIR: outside(env.STATE_DIR ?? '') },
    folder,
    inode: fs.statSync(folder!).ino,
  });
}

/** A container inherits nothing, knows no time zone, and has a disk of its own that begins empty at each start. */
function launch({ name, program, env, folder }: Container): number {
  const log = fs.openSync(logOf(name), 'w');
  const disk = path.join(state, 'disks', name);
  fs.rmSync(disk, { recursive: true, force: true });
  fs.mkdirSync(disk, { recursive: true });
  const [command, ...args] = program as [string, ...string[]];
  const limits = ['--permission', '--allow-fs-read=*', `--allow-fs-write=${disk}`, '--allow-net', '--allow-worker'];
  const child = spawn(command, command === 'node' ? [...limits, ...args] : args, {
    cwd: folder || '/',
    env: { PATH: `${path.dirname(process.execPath)}:/usr/bin:/bin`, TZ: 'UTC', TMPDIR: disk, ...env },
    detached: true,
    stdio: ['ignore', log, log],
  });
  child.unref();
  return child.pid ?? refuse(`exec: "${command}": executable file not found`);
}

function find(name: string): Container {
  return readJson<Container | null>(fileOf(name), null) ?? fail(`No such container: ${name}`);
}

/** Whoever hears no signal is killed after ten seconds. */
async function end(pid: number, signal: NodeJS.Signals | null): Promise<void> {
  if (signal && isAlive(pid)) process.kill(-pid, signal);
  for (let n = 0; isAlive(pid); n++) {
    if (n === 500) process.kill(-pid, 'SIGKILL');
    await wait(20);
  }
}

function keep(container: Container): void {
  replaceFile(fileOf(container.name), JSON.stringify(container), { flush: false });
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

/** What `run` says when no container comes of it. */
function refuse(message: string): never {
  console.error(`docker: Error response from daemon: ${message}.\n\nRun 'docker run --help' for more information`);
  process.exit(125);
}
