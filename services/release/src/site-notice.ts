import path from 'node:path';
import { fetchJson, replaceFile } from '#common';
import type { Settings } from './settings.ts';

/** Tells the public website that it has to be built anew. Nobody waits for it, and nothing depends on it. */
export type SiteNotice = (action: 'publish' | 'offline' | 'republish' | 'supersede') => void;

const LIMIT_MS = 30_000;

export function createSiteNotice({ data, hook }: Pick<Settings, 'data' | 'hook'>): SiteNotice {
  function mark(text: string): void {
    try {
      replaceFile(path.join(data, 'site-dirty'), text); // a program on this machine watches it
    } catch (error) {
      console.warn(`[release] 官网重建标记失败：${error}`);
    }
  }
  async function call(action: string, at: string): Promise<void> {
    const { status, detail } = await fetchJson(hook.address, { body: { action, at }, timeoutMs: LIMIT_MS });
    if (status) console.log(`[release] 站点重建钩子 ${action} → HTTP ${status}`);
    else console.warn(`[release] 站点重建钩子失败：${detail}`);
  }
  return (action) => {
    const at = new Date().toISOString();
    if (hook.marker) mark(`${action} ${at}\n`);
    if (hook.address) void call(action, at);
  };
}
