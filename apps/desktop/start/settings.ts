import { randomBytes } from 'node:crypto';
import path from 'node:path';
import { codeRoot, installPath } from '#common';
import { userDataRoot } from '#profile';

/** What one run of the desktop program goes by, read once at its start. */
export interface HostSettings {
  /** The folder of the client's executable. */
  installDir: string;
  /** An installed client, no working copy. */
  packaged: boolean;
  /** What starts this program: an executable and its arguments. */
  command: string[];
  userDataDir: string;
  gatewayPort: number;
  /** The local gateway's address. */
  gateway: string;
  pagesPort: number;
  /** The page that the window opens with. */
  entry: string;
  /** Proves this program to the local gateway. New at every start, and no page sees it. */
  localToken: string;
  /** What the operator said of the data service, before anything is added from the user's profile. */
  dataSettings: NodeJS.ProcessEnv;
  args: string[];
}

/** Each variable of the data service, as it may come from the operator or from the user's profile. */
export const DATA_SETTINGS = ['DATA_API_KEY', 'DATA_APIKEY', 'DATA_BASE', 'DAVUDOV_DATA_BASE'];

export function readSettings(): HostSettings {
  const { env } = process;
  const gatewayPort = Number(env.DAVUDOV_MOCK_PORT || 18080);
  const packaged = path.basename(path.dirname(codeRoot)) === 'resources';
  const installDir = packaged ? path.resolve(codeRoot, '../..') : path.dirname(process.execPath);
  const scripts = ['scripts/run.mjs', 'apps/desktop/main.ts'].map((name) => path.join(codeRoot, name));
  return {
    packaged,
    installDir,
    command: packaged ? [path.join(installDir, 'DavudovTarnello.exe')] : [process.execPath, ...scripts],
    userDataDir: userFolder(),
    gatewayPort,
    gateway: `http://127.0.0.1:${gatewayPort}`,
    pagesPort: Number(env.DAVUDOV_WEB_PORT || 18090),
    entry: env.DAVUDOV_ENTRY || 'shell.html',
    localToken: randomBytes(24).toString('hex'),
    dataSettings: Object.fromEntries(DATA_SETTINGS.map((name) => [name, env[name]])),
    args: process.argv.slice(2),
  };
}

/** A copy that is worked on has a user of its own, and runs beside the installed client. */
function userFolder(): string {
  if (process.env.DAVUDOV_DEV !== '1') return userDataRoot();
  const folder = installPath('var', 'dev-userdata');
  process.env.DAVUDOV_USERDATA ||= folder; // profiles, sign-in and chats lie there too
  return folder;
}
