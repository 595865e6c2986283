// Installs what is missing, then runs a script on the Node that the project brings.
// The first start happens on whatever Node the machine has, so this file is plain JavaScript for Node 20.
import { spawn, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';

const root = path.resolve(import.meta.dirname, '..');
const modules = path.join(root, 'node_modules');
const mark = path.join(modules, '.installed');
const runtime = path.join(modules, 'node', 'bin', process.platform === 'win32' ? 'node.exe' : 'node');
const sha256 = (data) => createHash('sha256').update(data).digest('hex');
const lock = sha256(fs.readFileSync(path.join(root, 'package-lock.json')));
const isInstalled = () => fs.existsSync(runtime) && fs.existsSync(mark) && fs.readFileSync(mark, 'utf8') === lock;

if (!isInstalled()) {
  // two starts at once must not install over each other
  const claim = path.join(os.tmpdir(), `tarnello-install-${sha256(root).slice(0, 12)}`);
  while (!claimed(claim)) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 200);
  try {
    if (!isInstalled()) install();
  } finally {
    fs.rmSync(claim, { force: true });
  }
  if (!isInstalled()) process.exit(1); // npm has said why
}

const env = { ...process.env, PATH: `${path.dirname(runtime)}${path.delimiter}${process.env.PATH ?? ''}` };
const child = spawn(runtime, process.argv.slice(2), { cwd: root, stdio: 'inherit', env });
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => child.kill(signal));
child.on('exit', (code, signal) => process.exit(code ?? (signal ? 1 : 0)));

/** Whether the installation is this process's to make. A claim whose process has ended is worth nothing. */
function claimed(file) {
  try {
    fs.writeFileSync(file, String(process.pid), { flag: 'wx' });
    return true;
  } catch (error) {
    if (error.code !== 'EEXIST') throw error;
  }
  try {
    const pid = Number(fs.readFileSync(file, 'utf8'));
    if (pid) process.kill(pid, 0); // only asks whether it is alive
  } catch (error) {
    if (error.code === 'ESRCH') fs.rmSync(file, { force: true });
  }
  return false;
}

function install() {
  console.log('Installing the packages…');
  const npm = process.env.npm_execpath;
  const [command, args] = npm ? [process.execPath, [npm]] : ['npm', []];
  const done = spawnSync(command, [...args, 'ci', '--loglevel=error'], {
    cwd: root,
    stdio: 'inherit',
    shell: !npm && process.platform === 'win32',
  });
  if (done.status === 0) fs.writeFileSync(mark, lock);
}
