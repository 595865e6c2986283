import { type ChildResult, runChild } from '#common';
import type { FileFilter, HostPlatform } from '../host-platform.ts';
import { powershell } from './powershell.ts';

const LONGEST_MS = 24 * 60 * 60_000;
const ask = (command: string, args: string[]) => runChild(command, args, { timeoutMs: LONGEST_MS });

/** A window that nobody sees keeps a dialog in front of all others. */
const FRONT =
  'Add-Type -AssemblyName System.Windows.Forms; $front = New-Object Windows.Forms.Form -Property @{ TopMost = $true };';
const WINDOWS_BOX = `${FRONT} [void][Windows.Forms.MessageBox]::Show($front, $env:TEXT, $env:TITLE, 'OK', $env:ICON)`;
const WINDOWS_SAVE = `${FRONT} $box = New-Object Windows.Forms.SaveFileDialog;
  $box.Title = $env:TITLE; $box.FileName = $env:NAME; $box.Filter = $env:FILTER;
  if ($box.ShowDialog($front) -eq 'OK') { $box.FileName }`;

const MAC_BOX = `on run {title, words}
  display dialog words with title title buttons {"OK"} default button 1
end run`;
const MAC_SAVE = `on run {question, file}
  POSIX path of (choose file name with prompt question default name file)
end run`;

/** Shows a box and waits for its end. A system without such boxes leaves it at what was logged. */
export const showMessage: HostPlatform['showMessage'] = async ({ kind, title, text, detail }) => {
  const words = detail ? `${text}\n\n${detail}` : text;
  if (process.platform === 'win32') {
    const ICON = kind === 'error' ? 'Error' : 'Information';
    await powershell(WINDOWS_BOX, { TITLE: title, TEXT: words, ICON }).catch(() => {});
  } else if (process.platform === 'darwin') {
    await ask('osascript', ['-e', MAC_BOX, title, words]);
  } else {
    const shown = await ask('zenity', [`--${kind}`, '--no-markup', `--title=${title}`, `--text=${words}`]);
    if (shown.error) await ask('kdialog', ['--title', title, kind === 'error' ? '--error' : '--msgbox', words]);
  }
};

/** Asks where to save a file; null when the user changed their mind. */
export const chooseSaveFile: HostPlatform['chooseSaveFile'] = async ({ title, name, filters }) => {
  if (process.platform === 'win32') {
    const FILTER = filters.map((filter) => `${filter.name}|${patterns(filter).join(';')}`).join('|');
    return (await powershell(WINDOWS_SAVE, { TITLE: title, NAME: name, FILTER })) || null;
  }
  if (process.platform === 'darwin') return chosen(await ask('osascript', ['-e', MAC_SAVE, title, name]));
  const kinds = filters.map((filter) => `--file-filter=${filter.name} | ${patterns(filter).join(' ')}`);
  const save = [
    '--file-selection',
    '--save',
    '--confirm-overwrite',
    `--title=${title}`,
    `--filename=${name}`,
    ...kinds,
  ];
  const answer = await ask('zenity', save);
  if (!answer.error) return chosen(answer);
  return chosen(await ask('kdialog', ['--title', title, '--getsavefilename', name]));
};

const patterns = ({ extensions }: FileFilter) =>
  extensions.map((extension) => (extension === '*' ? '*' : `*.${extension}`));

/** Who closes a dialog without an answer makes it end as if it had failed. */
function chosen({ stdout, error }: ChildResult): string | null {
  if (error) throw new Error('这台电脑没有可用的保存对话框');
  return stdout.replace(/\n$/, '') || null;
}
