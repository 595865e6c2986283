import { toast } from './say.ts';

/** What the page loads, each for one view or several. */
export type LoadKey = 'overview' | 'vms' | 'releases' | 'metrics' | 'builds' | 'hosts' | 'alerts';

interface Source {
  load: () => Promise<unknown>;
  running: Promise<void> | null;
  done: boolean;
}

const sources = new Map<LoadKey, Source>();

export function provide(key: LoadKey, load: () => Promise<unknown>): void {
  sources.set(key, { load, running: null, done: false });
}

/** Loads what was not loaded before: for whoever comes to a view. */
export async function ensure(key: LoadKey): Promise<void> {
  if (!sources.get(key)!.done) await reload(key);
}

/** Loads anew. Whoever asks while that runs waits for the same answer. */
export function reload(key: LoadKey): Promise<void> {
  const source = sources.get(key)!;
  source.running ??= run(source);
  return source.running;
}

/** The same for what somebody has seen already; the rest is loaded when its turn comes. */
export async function renew(key: LoadKey): Promise<void> {
  if (sources.get(key)!.done) await reload(key);
}

async function run(source: Source): Promise<void> {
  try {
    await source.load();
    source.done = true;
  } catch (fault) {
    reportError(fault);
    toast(`页面数据加载失败：${(fault as Error).message}`, 'bad');
  } finally {
    source.running = null;
  }
}
