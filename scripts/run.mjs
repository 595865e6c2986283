// Installs what is missing, then runs a script of the project on the Node that the project brings:
//   node scripts/run.mjs scripts/start.ts …
// The script is looked for in the project and runs in the folder of whoever calls it.
// The first start happens on whatever Node the machine has, so this file is plain JavaScript for Node 18.
import { spawn } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import { networkSettings } from '../packages/common/src/network.mjs';
import { ensurePackages, root } from './launch/packages.mjs';

const args = process.argv.slice(2);
const at = args.findIndex((arg) => !arg.startsWith('-'));
const script = path.resolve(root, args[at] ?? '');
if (at < 0 || !fs.existsSync(script)) {
  console.error(at < 0 ? 'Which script? node scripts/run.mjs <script> …' : `There is no ${args[at]} in ${root}.`);
  process.exit(2);
}
args[at] = script;

const network = { ...process.env, ...networkSettings(process.env) };
const runtime = ensurePackages({
  env: network,
  forTests: /^scripts[\\/](test\.ts|check\.ts|ci[\\/])/.test(path.relative(root, script)),
});
const env = { ...network, PATH: `${path.dirname(runtime)}${path.delimiter}${process.env.PATH ?? ''}` };
const child = spawn(runtime, args, { stdio: 'inherit', env });
// On Windows the console tells every program in it by itself, and to be sent a signal there is to be killed.
const pass = process.platform === 'win32' ? () => {} : (signal) => child.kill(signal);
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, pass);
child.on('exit', (code, signal) => process.exit(code ?? (signal ? 1 : 0)));
