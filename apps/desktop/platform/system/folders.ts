import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { powershell } from './powershell.ts';

/** The user's downloads folder, which may have been moved and has a name in their language. */
export async function downloadsFolder(): Promise<string> {
  const usual = path.join(os.homedir(), 'Downloads');
  try {
    if (process.platform === 'win32') {
      return await powershell("(New-Object -ComObject Shell.Application).NameSpace('shell:Downloads').Self.Path");
    }
    if (process.platform === 'darwin') return usual;
    const settings = process.env.XDG_CONFIG_HOME || path.join(os.homedir(), '.config');
    const named = /^XDG_DOWNLOAD_DIR="(.+)"/m.exec(fs.readFileSync(path.join(settings, 'user-dirs.dirs'), 'utf8'));
    return named![1]!.replace('$HOME', os.homedir());
  } catch {
    return usual;
  }
}
