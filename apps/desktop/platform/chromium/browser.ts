import { type ChildProcess, spawn } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import { replaceFile } from '#common';

/** Names of the browsers that can show a window for one page, as they lie on each system. */
const ON_WINDOWS = ['Microsoft\\Edge\\Application\\msedge.exe', 'Google\\Chrome\\Application\\chrome.exe'];
const ON_MAC = ['Google Chrome', 'Microsoft Edge', 'Chromium'];
const ON_LINUX = ['google-chrome', 'chromium', 'chromium-browser', 'microsoft-edge'];

/** The browser to use: the one that `DAVUDOV_BROWSER` names, else the first that this machine has. */
export function findBrowser(env = process.env): string {
  const found = [env.DAVUDOV_BROWSER, ...usualPlaces(env)].find((file) => file && fs.existsSync(file));
  if (!found) throw new Error('没有找到 Edge、Chrome 或 Chromium。请安装其中一个，或用 DAVUDOV_BROWSER 指明它的位置。');
  return found;
}

function usualPlaces(env: NodeJS.ProcessEnv): string[] {
  if (process.platform === 'win32') {
    const roots = [env['ProgramFiles(x86)'], env.ProgramFiles, env.LOCALAPPDATA].filter((root) => root !== undefined);
    return ON_WINDOWS.flatMap((name) => roots.map((root) => path.join(root, name)));
  }
  if (process.platform === 'darwin') return ON_MAC.map((name) => `/Applications/${name}.app/Contents/MacOS/${name}`);
  const folders = (env.PATH ?? '').split(path.delimiter).filter(Boolean);
  return ON_LINUX.flatMap((name) => folders.map((folder) => path.join(folder, name)));
}

/** The client has its own languages, and its window isn't for browsing. */
const SETTINGS = { translate: { enabled: false }, credentials_enable_service: false };

const UNWANTED = [
  'msForceBrowserSignIn', // this profile belongs to the client, not to whoever signs in at the system
  // In a process of its own, an app's frame would miss what the window takes away from its pages.
  ...['IsolateSandboxedIframes', 'OriginKeyedProcessesByDefault'],
];

export interface BrowserOptions {
  /** What the browser keeps for this window, apart from the user's own browsing. */
  profile: string;
  appId: string;
  url: string;
  width: number;
  height: number;
  /** Without its window. */
  hidden: boolean;
}

/** Starts a browser of its own, with one window and without a bar for addresses. */
export function startBrowser({ profile, appId, url, width, height, hidden }: BrowserOptions): ChildProcess {
  const settings = path.join(profile, 'Default', 'Preferences');
  if (!fs.existsSync(settings)) replaceFile(settings, JSON.stringify(SETTINGS));
  const args = [
    '--remote-debugging-pipe',
    `--user-data-dir=${profile}`,
    `--class=${appId}`,
    `--window-size=${width},${height}`,
    '--no-first-run',
    '--no-default-browser-check',
    '--hide-crash-restore-bubble',
    '--disable-background-timer-throttling', // scheduled tasks run in the page, also while its window is out of sight
    '--edge-skip-compat-layer-relaunch', // a browser that starts itself anew drops the line to this program,
    '--do-not-de-elevate', // as it does where an administrator's process started it
    '--disable-sync',
    `--disable-features=${UNWANTED}`,
    ...(hidden ? ['--headless=new'] : []),
    `--app=${url}`,
  ];
  return spawn(findBrowser(), args, { stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'], windowsHide: false });
}
