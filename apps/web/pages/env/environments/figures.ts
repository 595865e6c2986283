/*
 * Builds the key figures at the top of the page from the shared state: environments, waiting
 * requests, recent deployments and remaining quota. Each tile checks whether its own source has
 * been read and otherwise gives null with a note, so one failed request does not blank the others.
 * The counts come from counts, which other code can use as well.
 */
import type { TemplateResult } from 'lit';
import { type StatTile, statTiles } from '#kit';
import { amounts, fmtInt, fmtMB } from '../formats.ts';
import { setView } from '../navigation.ts';
import { isWaiting, state } from '../state.ts';

const WEEK_MS = 7 * 86_400_000;

export interface Counts {
  total: number;
  running: number;
  /** Requests that wait for somebody to decide. */
  pending: number;
}

/**
 * The summary wins over counting the rows, and a 0 in it is kept, because ?? falls back only on
 * null or undefined.
 */
export function counts(): Counts {
  const { vms, summary, requests } = state;
  return {
    total: summary?.total ?? vms.length,
    running: summary?.running ?? vms.filter(({ status }) => status === 'running').length,
    pending: requests.filter(({ status }) => status === 'pending').length,
  };
}

/** The key figures. What could not be read is a dash, never a nought. */
export function renderKpis(): TemplateResult {
  return statTiles([...environmentTiles(), pendingTile(), deployTile(), quotaTile()]);
}

function environmentTiles(): StatTile[] {
  const { total, running } = counts();
  if (!state.listReady) {
    return [
      { label: '环境数', value: null, note: '我的环境' },
      { label: '运行中', value: null, note: '健康状态见卡片' },
    ];
  }
  return [
    { label: '环境数', value: total, note: total ? '我的环境' : '还没有环境' },
    { label: '运行中', value: running, note: total ? `${total - running} 个已停止` : '环境状态见卡片' },
  ];
}

function pendingTile(): StatTile {
  const { pending } = counts();
  // A notice alone does not hide the number: requests that are already there keep being counted.
  // Only a notice with an empty list makes the figure unknown.
  const isUnknown = !state.requestsReady || (state.reqNotice !== '' && !state.requests.length);
  const unknown = isWaiting() ? '申请记录' : '申请记录暂不可用';
  return {
    label: '待审批',
    value: isUnknown ? null : pending,
    note: isUnknown ? unknown : pending ? '去申请记录处理' : '没有待审批',
    waits: pending > 0,
    act: () => setView('requests'),
    tip: '查看申请记录',
  };
}

/** Environments count once each, by their latest deployment. */
function deployTile(): StatTile {
  if (!state.listReady) return { label: '近 7 天部署', value: null, note: '部署 / 回滚次数' };
  // A missing date becomes an empty string, which parses to NaN and is dropped along with
  // unreadable dates.
  const times = state.vms.map(({ deployedAt }) => Date.parse(deployedAt ?? '')).filter(Number.isFinite);
  const recent = times.filter((time) => time >= Date.now() - WEEK_MS).length;
  const note = times.length ? `累计 ${times.length} 个环境有部署记录` : '还没有部署记录';
  return { label: '近 7 天部署', value: recent, note };
}

function quotaTile(): StatTile {
  const { quota, usage } = state.overview ?? {};
  if (!quota || !usage)
    return { label: '配额余量', value: null, note: isWaiting() ? 'vCPU · 内存 · 磁盘' : '总览不可用' };
  // Never below zero: with a quota of 8 and 9 in use it says 0. A missing amount counts as 0 on
  // either side.
  const left = (of: 'vcpu' | 'memMB' | 'diskGB') => Math.max(0, (quota[of] || 0) - (usage[of] || 0));
  return {
    label: '配额余量',
    value: `vCPU ${fmtInt(left('vcpu'))}`,
    note: amounts(`内存 ${fmtMB(left('memMB'))}`, `磁盘 ${fmtInt(left('diskGB'))} GB`),
  };
}
