import fs from 'node:fs';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';

/** A setup program: it replaces the installed client with a version that lies beside it, but for the user's data. */
const [version = '', ...args] = process.argv.slice(2);
const [silent, noLaunch, named, installDir = ''] = args;
if ([silent, noLaunch, named].join(' ') !== '--silent --no-launch --install-dir') process.exit(64);
const setups = import.meta.dirname;
const app = path.join(installDir, 'resources', 'app');
fs.writeFileSync(path.join(setups, 'working'), String(process.ppid));
while (fs.existsSync(path.join(setups, 'hold'))) await wait(10);
for (const name of fs.readdirSync(app)) {
  if (!['var', 'dsh-home'].includes(name)) fs.rmSync(path.join(app, name), { recursive: true });
}
fs.cpSync(path.join(setups, version), app, { recursive: true });
fs.writeFileSync(path.join(setups, 'done'), version);
