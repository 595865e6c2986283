import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { replaceFile, runChild } from '#common';
import type { LoginItem } from '../host-platform.ts';

const NAME = 'Tarnello';
const RUN = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run';
/** Where Windows notes which of them the user has switched off in its own settings. */
const APPROVED = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\StartupApproved\\Run';

const reg = (verb: string, key: string, ...more: string[]) => runChild('reg', [verb, key, '/v', NAME, ...more]);

/** By the exit code: what `reg` prints has another encoding. */
export const windowsLoginItem: LoginItem = {
  async isOn() {
    const { stdout } = await reg('query', APPROVED);
    const isSwitchedOff = /REG_BINARY\s+[\da-f][13579bdf]/i.test(stdout);
    return !isSwitchedOff && (await reg('query', RUN)).ok;
  },
  async turn(on, command) {
    await reg('delete', APPROVED, '/f'); // the user has just decided anew
    await (on ? reg('add', RUN, '/d', command.map((word) => `"${word}"`).join(' '), '/f') : reg('delete', RUN, '/f'));
  },
};

/** A file of the desktop's own, which it reads when the user signs in. */
export const linuxLoginItem: LoginItem = {
  async isOn() {
    const text = fs.existsSync(autostartFile()) ? fs.readFileSync(autostartFile(), 'utf8') : 'Hidden=true';
    return !/^Hidden\s*=\s*true/m.test(text);
  },
  async turn(on, command) {
    if (!on) return fs.rmSync(autostartFile(), { force: true });
    const lines = ['[Desktop Entry]', 'Type=Application', `Name=${NAME}`, `Exec=${command.map(quoted).join(' ')}`];
    replaceFile(autostartFile(), `${lines.join('\n')}\n`);
  },
};

function autostartFile(): string {
  return path.join(process.env.XDG_CONFIG_HOME || path.join(os.homedir(), '.config'), 'autostart', 'tarnello.desktop');
}

/** Both the file and the command line in it take a backslash for their own. */
function quoted(word: string): string {
  const escaped = word
    .replace(/["`$\\]/g, '\\$&')
    .replaceAll('\\', '\\\\')
    .replaceAll('%', '%%');
  return `"${escaped}"`;
}

export const loginItem: LoginItem = process.platform === 'win32' ? windowsLoginItem : linuxLoginItem;
