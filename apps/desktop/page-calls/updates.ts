import type { UpdateAnswer } from '#contracts/desktop';
import type { ApplyResult, UpdateCheckOptions } from '#contracts/updates';
import type { Updater } from '../updater.ts';
import type { PageCalls } from './calls.ts';

/** Whether a page came from this machine; no other one may drive the updater. */
function trustedUpdateSender(pageUrl: string): boolean {
  const page = URL.parse(pageUrl);
  return /^https?:$/.test(page?.protocol ?? '') && ['127.0.0.1', 'localhost'].includes(page!.hostname);
}

/** The updater's channels, which refuse everybody when there is no updater. */
export function updateCalls(updater: Updater | null, appVersion: () => string): PageCalls {
  const updateDenied = (): UpdateAnswer => ({
    state: 'failed',
    current: appVersion(),
    error: { kind: 'permission', message: '未授权的调用来源' },
  });
  const updaterFor = (pageUrl: string) => (trustedUpdateSender(pageUrl) ? updater : null);
  return {
    'davudov:update-status': (_, pageUrl) => updaterFor(pageUrl)?.status() ?? updateDenied(),
    'davudov:update-check': (options, pageUrl) =>
      updaterFor(pageUrl)?.check((options ?? {}) as UpdateCheckOptions) ?? updateDenied(),
    'davudov:update-apply': (_, pageUrl) =>
      updaterFor(pageUrl)?.apply() ?? ({ ok: false, reason: 'not_ready', state: 'failed' } satisfies ApplyResult),
  };
}
