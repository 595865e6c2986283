/*
 * Shows a plain-text report about one environment in a wide drawer and lets the user reload or
 * copy it. `openLogs` keeps one `logs` object that the drawer's content, the copy button and
 * `loadLogs` share, so a change to it becomes visible only with `shown.update()`. Each load
 * fetches the environment and has `buildLogText` turn the row and its snapshots into lines.
 */
import { html } from 'lit';
import type { PublicSnapshot } from '#contracts/environments';
import type { MyEnvRow } from '#contracts/market-environments';
import { drawer, exactTime, latest } from '#kit';
import { myEnvironment } from '../data/apps/environments.ts';
import { copyButton } from './copy-button.ts';
import { httpError, noticeSignedOut } from './faults.ts';
import { envName } from './state.ts';

const SNAPSHOTS_SHOWN = 40;

/** What is known of an environment, as text: what runs there, and the points it can return to. */
export function openLogs(env: MyEnvRow): void {
  const logs = { env, text: '', loading: true };
  const newest = latest();
  const shown = drawer({
    title: `日志 · ${env.name || '环境'}`,
    subtitle: `${env.envId} · 快照 + 当前部署版本`,
    wide: true,
    focus: 'footer button',
    content: () => html`
      <p class="hint">展示该环境最近的快照与当前部署版本；客户端不展示宿主机与容器终端。</p>
      <pre class="env-log" tabindex="0" aria-label="日志" aria-busy=${logs.loading}>${logs.loading ? '加载中…' : logs.text}</pre>`,
    foot: () => html`
      <button type="button" @click=${loadLogs}>刷新</button>
      ${copyButton(() => logs.text, { none: '暂无可复制的日志' })}
      <button type="button" @click=${() => shown.close()}>关闭</button>`,
  });
  void loadLogs();

  async function loadLogs(): Promise<void> {
    // Taken anew for each load, so that a slow earlier answer can't overwrite a later one.
    const signal = newest();
    logs.loading = true;
    shown.update();
    const reply = await myEnvironment(env.envId, { signal });
    if (signal.aborted) return; // asked again by now
    noticeSignedOut(reply);
    if (reply.data) logs.env = reply.data.env;
    // A failed reply still gives a report: the last known row, a line with the fault, and no
    // snapshots.
    logs.text = buildLogText(logs.env, reply.data?.snapshots ?? [], reply.ok ? '' : httpError(reply));
    logs.loading = false;
    shown.update();
    // Only after the update does the area have the height of the new text; the newest lines stand
    // at its end.
    const area = shown.element.querySelector('.env-log');
    area?.scrollTo(0, area.scrollHeight);
  }
}

const STATES: Record<string, string> = { running: '运行中', stopped: '已停止' };

export function buildLogText(env: MyEnvRow, snapshots: PublicSnapshot[], fault = ''): string {
  const { envId, envType, status, appId, appVersion, deployedBy, deployedAt } = env;
  // A state without a translation is shown as it came; only an empty one becomes 未知.
  const state = STATES[status] ?? (status || '未知');
  // Of 55 snapshots the heading counts 55, while the list holds the last 40.
  return [
    `# ${envName(env)}（${envId}）`,
    `# 类型 ${envType || '未分类'} · 状态 ${state} · 生成于 ${exactTime(Date.now())}`,
    '',
    ...(fault ? [`# 环境详情不可用：${fault}`] : []),
    `# 当前部署版本：${appId ? `${appId}@${appVersion || '未部署'}` : '未绑定应用'}`,
    `# 部署人：${deployedBy || '—'} · 部署时间：${exactTime(deployedAt)}`,
    '',
    snapshots.length ? `# 快照（${snapshots.length} 个）` : '# 暂无快照',
    // The service doesn't say of which app a snapshot is.
    ...snapshots
      .slice(-SNAPSHOTS_SHOWN)
      .map(({ id, at, kind, appVersion }) => `[${exactTime(at)}] ${id} · ${kind} · -@${appVersion || '-'}`),
  ].join('\n');
}
