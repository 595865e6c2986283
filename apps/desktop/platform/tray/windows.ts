import { type ChildProcess, spawn } from 'node:child_process';
import path from 'node:path';
import { isRecord, parseJson, splitLines } from '#common';
import type { MenuItem, TrayOptions } from '../host-platform.ts';
import type { SystemTray } from './system-tray.ts';

const PROGRAM = path.join(import.meta.dirname, 'tray.cs');
const SCRIPT = `$ErrorActionPreference = 'Stop'
Add-Type -Path $env:TRAY -ReferencedAssemblies System.Windows.Forms, System.Drawing, System.Web.Extensions
[Tray]::Run($env:ICON)`;
/** A slow machine takes several seconds to compile it; where a policy forbids that, nothing is ever heard. */
const READY_LIMIT_MS = 30_000;

/**
 * The icon is shown by a process of Windows' own shell, which lives as long as this program. Both speak in lines of JSON;
 * `tray.cs` is the other side.
 */
export async function openWindowsTray(options: TrayOptions): Promise<SystemTray> {
  let menu: MenuItem[] = [];
  let onNotice = () => {};
  let ended = false;
  /** What the icon looks like, to be told again to a new process. */
  const look: Record<string, unknown> = {};
  const tell = (message: object) => void child.stdin?.write(`${asciiJson(message)}\n`);
  const hear = ({ click, item, notice }: Record<string, unknown>) => {
    const chosen = typeof item === 'number' && menu[item];
    if (click) options.onClick();
    else if (notice) onNotice();
    else if (chosen && chosen !== 'separator') chosen.click();
  };
  const begin = async () => {
    child = await startHelper(options.icon, hear);
    if (ended) return void child.stdin?.end();
    tell(look);
    return child;
  };
  const watch = (running: ChildProcess, isFirst: boolean) =>
    running.once('exit', async () => {
      if (ended) return;
      const next = isFirst && (await begin().catch(() => null));
      if (next) watch(next, false);
      else if (!ended) options.onLost();
    });

  let child = await startHelper(options.icon, hear);
  watch(child, true);
  return {
    setToolTip(text) {
      look.tip = text;
      tell({ tip: text });
    },
    setMenu(items) {
      menu = items;
      look.menu = items.map((item) => (item === 'separator' ? {} : { label: item.label, checked: item.checked }));
      tell({ menu: look.menu });
    },
    notify({ title, text, onClick }) {
      onNotice = onClick;
      tell({ notice: { title, text } });
    },
    flash: (pid, on) => tell({ flash: { pid, on } }),
    end() {
      ended = true;
      child.stdin?.end(); // it takes the icon away before it ends
    },
  };
}

/** Gives the process once the icon is there. */
function startHelper(icon: string, hear: (message: Record<string, unknown>) => void): Promise<ChildProcess> {
  const child = spawn('powershell', ['-NoProfile', '-STA', '-Command', SCRIPT], {
    env: { ...process.env, TRAY: PROGRAM, ICON: icon },
    stdio: ['pipe', 'pipe', 'ignore'],
    windowsHide: true,
  });
  child.stdin.on('error', () => {}); // its end says it too
  return new Promise((resolve, reject) => {
    const fail = (why: string) => {
      clearTimeout(tooLate);
      child.kill();
      reject(new Error(why));
    };
    const tooLate = setTimeout(fail, READY_LIMIT_MS, '系统没有回应');
    child.once('error', (fault) => fail(fault.message)).once('exit', () => fail('系统不允许'));
    const lines = splitLines((line) => {
      const message = parseJson(line);
      if (!isRecord(message)) return;
      if (!message.ready) return hear(message);
      clearTimeout(tooLate);
      resolve(child);
    });
    child.stdout.on('data', lines.write);
  });
}

/** The two processes may take other bytes for the same letters, but for these. */
function asciiJson(value: unknown): string {
  return JSON.stringify(value).replace(/[\u007f-\uffff]/g, (unit) => {
    return `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`;
  });
}
