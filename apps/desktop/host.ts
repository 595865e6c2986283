/*
 * Builds the parts of one program run and ties them to a single way of ending. `createHost` starts
 * out with an empty call table and no running marker; the caller fills in both later, in the order
 * that startup needs. The shell gets `quit` and `isQuitting`, so window and program agree on
 * whether the end has begun.
 */
import { codeRoot } from '#common';
import type { PageCalls } from './page-calls/calls.ts';
import type { HostPlatform } from './platform/host-platform.ts';
import { type Children, createChildren, type Log } from './start/children.ts';
import { markRunning } from './start/running.ts';
import { type HostSettings, readSettings } from './start/settings.ts';
import { createWorkbench, type Workbench } from './start/workbench.ts';
import { readAppVersion } from './updater.ts';
import { createShell } from './window/shell.ts';
import type { WindowShell } from './window/window-shell.ts';

/** One run of the desktop program. */
export interface Host {
  settings: HostSettings;
  platform: HostPlatform;
  log: Log;
  children: Children;
  workbench: Workbench;
  shell: WindowShell;
  /** What pages may call. */
  calls: PageCalls;
  appVersion(): string;
  /** To be called once no other instance runs. */
  markRunning(): void;
  isQuitting(): boolean;
  /** Ends everything that belongs to this program, and the program. */
  quit(): Promise<void>;
}

export function createHost(platform: HostPlatform, log: Log): Host {
  const settings = readSettings();
  const children = createChildren(log);
  const workbench = createWorkbench(settings.gateway, log);
  const calls: PageCalls = {};
  const appVersion = () => readAppVersion(codeRoot);
  let unmark = () => {};
  let quitting = false;
  const isQuitting = () => quitting;

  async function quit(): Promise<void> {
    // A further call returns at once, without waiting for the first to finish.
    if (quitting) return;
    quitting = true;
    workbench.stop();
    unmark();
    await Promise.all([children.end(), platform.end()]);
    process.exit(0);
  }

  // Looks the channel up at call time, so `calls` must be extended in place, not replaced. An
  // unknown channel gives undefined.
  const onCall = (channel: string, payload: unknown, pageUrl: string) => calls[channel]?.(payload, pageUrl);
  const shell = createShell({ platform, settings, log, onCall, isQuitting, quit });
  // Exit listeners can't wait for promises, hence `killChildren` instead of `end`. This also runs
  // after `quit`, so `unmark` and `stop` are called twice.
  process.on('exit', () => {
    unmark();
    workbench.stop();
    children.killChildren();
  });
  return {
    settings,
    platform,
    log,
    children,
    workbench,
    shell,
    calls,
    appVersion,
    isQuitting,
    quit,
    markRunning() {
      unmark = markRunning(settings.userDataDir);
    },
  };
}
