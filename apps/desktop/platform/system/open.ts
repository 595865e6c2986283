import { spawn } from 'node:child_process';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { runChild } from '#common';
import { powershell } from './powershell.ts';

/** Opens a file, a folder or a web address with the program that the user has for it. Fails when there is none. */
export async function open(target: string): Promise<void> {
  if (process.platform === 'win32') await powershell('Start-Process -FilePath $env:TARGET', { TARGET: target });
  else await begin(process.platform === 'darwin' ? 'open' : 'xdg-open', [target]);
}

/** Shows a file, selected, in the file manager. */
export async function showInFolder(file: string): Promise<void> {
  if (process.platform === 'win32') {
    // The file manager reads its command line in its own way, and says "failed" whatever happened.
    spawn('explorer.exe', [`/select,"${file}"`], { windowsVerbatimArguments: true, stdio: 'ignore' }).unref();
  } else if (process.platform === 'darwin') {
    await begin('open', ['-R', file]);
  } else if (!(await askFileManager(file))) {
    await open(path.dirname(file)); // better than nothing: the folder without the selection
  }
}

async function askFileManager(file: string): Promise<boolean> {
  const name = 'org.freedesktop.FileManager1';
  const address = pathToFileURL(file).href.replaceAll(',', '%2C'); // a comma would begin the next file
  const args = ['--session', '--print-reply', `--dest=${name}`, '/org/freedesktop/FileManager1'];
  return (await runChild('dbus-send', [...args, `${name}.ShowItems`, `array:string:${address}`, 'string:'])).ok;
}

const PATIENCE_MS = 5000;

/** Starts a program that may stay. It has failed when it soon ends with an error. */
function begin(command: string, args: string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(command, args, { detached: true, stdio: 'ignore' });
    child.on('error', reject);
    child.on('exit', (code) => (code ? reject(new Error(`${command}: ${code}`)) : resolve()));
    child.unref();
    setTimeout(resolve, PATIENCE_MS).unref();
  });
}
