/*
 * Puts an update's status into the words the user reads: one line with a tone, the progress of a
 * download, and a report to copy when something failed. The functions keep no state and take the
 * status as it is, with any field missing, so each fills the gaps itself. The updater's status and
 * the gateway's answer for a browser go through the same code.
 */
import type { UpdateStatus } from '#contracts/updates';

/** What the page shows of an update: the updater's own status, or what the gateway found out for a browser. */
export type ShownStatus = Partial<UpdateStatus> & {
  /** A browser only reports; it neither downloads nor installs. */
  webMode?: boolean;
};

export interface StatusLine {
  text: string;
  tone: '' | 'muted' | 'strong' | 'bad';
}

/** `v1.2.0`, or nothing when the newest version is unknown. */
export const latestOf = ({ latest }: ShownStatus) => (latest?.version ? `v${latest.version}` : '');

export function statusLine(status: ShownStatus, running: string): StatusLine {
  // The default covers a missing `current` only; an empty one falls back to `running` further
  // down.
  const { state = 'idle', current = running, error, busy } = status;
  const latest = latestOf(status);
  switch (state) {
    case 'idle':
      return { text: '更新状态：未检查', tone: '' };
    case 'checking':
      return { text: '正在检查更新…', tone: '' };
    case 'up_to_date':
      return { text: `已是最新 v${current || running}`, tone: '' };
    case 'ahead':
      return { text: `当前版本高于发布台（开发版）v${current || running} > ${latest}`, tone: 'muted' };
    case 'available':
      return { text: `发现新版本 ${latest}${whatNow(status)}`, tone: 'strong' };
    case 'downloading':
      return { text: `正在后台下载 ${latest}（可继续对话）`, tone: 'strong' };
    case 'ready': {
      const next = busy ? '；任务运行中，将在空闲/下次启动安装' : '；下次启动自动安装';
      return { text: `更新已就绪 ${latest}${next}`, tone: 'strong' };
    }
    case 'applying':
      return { text: '正在重启并安装更新…', tone: 'strong' };
    case 'failed':
      return { text: error?.message || '检查更新失败', tone: 'bad' };
    // A state unknown to this page is shown by its name instead of leaving the line empty.
    default:
      return { text: `更新状态：${state}`, tone: '' };
  }
}

/**
 * The first reason that applies wins, so the order matters: a forced update with `autoCheck` off
 * tells of the manual download, not that it is required. `note` is used here only together with
 * `manualOnly`.
 */
function whatNow({ manualOnly, note, webMode, autoCheck, forced }: ShownStatus): string {
  if (manualOnly) return `（${note || '缺少信任根或开发模式，只能手动下载'}）`;
  if (webMode) return '（Web 版不自动下载，请在桌面客户端更新或手动下载）';
  if (autoCheck === false) return '（自动下载已按你的设置关闭，可手动下载）';
  return forced ? '（必须更新）' : '';
}

/** `40%（12.3 MB / 30.0 MB）`. */
export function progressText({ percent = 0, received, total }: ShownStatus): string {
  return `${percent}%（${sizeOf(received)} / ${sizeOf(total)}）`;
}

/**
 * Zero and unknown sizes both give a dash. Below 1024² bytes the size is in whole KB, so 700 ×
 * 1024 gives `700 KB`; from there on it is in MB with one decimal, so 18 × 1024² gives `18.0 MB`.
 */
function sizeOf(bytes = 0): string {
  if (!bytes) return '—';
  return bytes < 1024 ** 2 ? `${Math.round(bytes / 1024)} KB` : `${(bytes / 1024 ** 2).toFixed(1)} MB`;
}

/** For whoever helps the user with an update that failed. */
export function updateDiagnostics(status: ShownStatus, running: string, desktop: boolean): string {
  // Missing values are written as a dash, except that a missing `autoCheck` counts as on and a
  // missing `installOn` as `next-launch`.
  const { state, error, autoCheck, installOn, trustRoot } = status;
  return [
    'Tarnello 更新诊断',
    `时间：${new Date().toISOString()}`,
    `当前版本：v${running || '—'}`,
    `状态：${state || '—'}`,
    `发布台版本：${latestOf(status) || '—'}`,
    `错误分类：${error?.kind || '—'}`,
    `错误信息：${error?.message || '—'}`,
    `自动检查：${autoCheck === false ? '关' : '开'}；安装时机：${installOn || 'next-launch'}`,
    `信任根：${trustRoot ? '已配置' : '未配置（自动安装关闭）'}`,
    `运行形态：${desktop ? '桌面客户端' : '浏览器 / Web'}`,
    `UA：${navigator.userAgent}`,
  ].join('\n');
}
