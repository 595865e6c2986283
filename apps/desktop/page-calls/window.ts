/*
 * Lets pages colour the title bar, steer the window, open web links and report finished work. The
 * handlers read the current window from the shell at each call and mostly do nothing when there is
 * none. A report becomes a notice only when the window isn't in front, and clicking that notice
 * leads back to the session.
 */
import { asRecord, cutUnits, textOf } from '#common';
import type { DesktopReply } from '#contracts/desktop';
import type { HostPlatform } from '../platform/host-platform.ts';
import { TITLE_BAR_HEIGHT } from '../window/shell.ts';
import type { WindowShell } from '../window/window-shell.ts';
import type { PageCalls } from './calls.ts';

/** What pages do with the window, and with the user's attention when the window isn't looked at. */
export function windowCalls(platform: HostPlatform, shell: WindowShell): PageCalls {
  return {
    'davudov:titlebar'(colors) {
      const { color, symbolColor } = asRecord(colors);
      if (!textOf(color)) return;
      shell.window?.setTitleBar?.({
        color: textOf(color),
        symbolColor: textOf(symbolColor) || '#ffffff',
        height: TITLE_BAR_HEIGHT,
      });
    },
    async 'davudov:win'(action) {
      const { window } = shell;
      if (action === 'minimize') await window?.minimize();
      else if (action === 'toggle-maximize') await window?.toggleMaximize();
      else if (action === 'reload') await window?.reload();
      else if (action === 'close') await shell.hideWindow();
    },
    async 'davudov:open-external'(url): Promise<DesktopReply> {
      const address = /^https?:\/\//i.test(String(url)) && URL.parse(String(url));
      if (!address) throw new Error('只允许 http(s) 链接');
      await platform.open(address.href);
      return { ok: true };
    },
    async 'davudov:notify-done'(report) {
      // With no window this is undefined, so the result is still counted and announced.
      if (await shell.window?.isInFront()) return;
      shell.countResult();
      const { text, sessionId } = noticeOf(report);
      await platform.notify({
        title: 'Tarnello',
        text,
        // The window is shown first, and shell.window is read only afterwards, so the message goes
        // to the window that is there by then.
        async onClick() {
          await shell.showWindow();
          shell.markAllRead();
          shell.window?.send('davudov:open-session', sessionId);
        },
      });
    },
  };
}

/** Only short texts and yes or no are taken from the page. */
function noticeOf(report: unknown): { text: string; sessionId: string } {
  const { title, sessionId, ok, stopped } = asRecord(report);
  // Anything but an explicit false counts as done; stopped matters only when ok is false.
  const outcome = ok !== false ? '已完成' : stopped === true ? '已停止' : '失败';
  return {
    text: `任务${outcome}：${cutUnits(String(title || '本轮任务'), 80)}`,
    sessionId: cutUnits(String(sessionId ?? ''), 120),
  };
}
