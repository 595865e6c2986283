/*
 * Draws the usage view from what `state` holds: quota bars, totals by app, the hosts and the
 * latest deployments. `renderUsage` puts the sections together; they read `state.vms` and
 * `state.overview` afresh at each drawing and change neither. `usageTotals` does the sums both for
 * the user's own line in `quotas` and for each app in `usageByApp`. What is built on the list
 * looks at `state.listReady` before it speaks, so a list that is still unread isn't shown as an
 * empty one.
 */
import { html, type TemplateResult } from 'lit';
import type { Resources } from '#contracts/environments';
import type { MyEnvRow } from '#contracts/market-environments';
import { exactTime, orDash } from '#kit';
import { fmtInt, fmtMB } from './formats.ts';
import { envName, isWaiting, state } from './state.ts';

/**
 * The hint in `renderUsage` has this number written out as text, so the two have to change
 * together.
 */
const DEPLOYS_SHOWN = 10;

interface Sums {
  envs: number;
  running: number;
  vcpu: number;
  memMB: number;
  diskGB: number;
}

/**
 * Stopped environments count towards the sizes as well; only `running` looks at the status. A size
 * that is missing or no number adds 0, so one incomplete row can't turn the whole sum into NaN.
 */
export function usageTotals(rows: readonly MyEnvRow[] = state.vms): Sums {
  const sum = (of: 'cpu' | 'memMB' | 'diskGB') => rows.reduce((all, row) => all + (Number(row[of]) || 0), 0);
  return {
    envs: rows.length,
    running: rows.filter(({ status }) => status === 'running').length,
    vcpu: sum('cpu'),
    memMB: sum('memMB'),
    diskGB: sum('diskGB'),
  };
}

/** What the user's environments take, and what the whole project has left. */
export function renderUsage(): TemplateResult {
  return html`
    <header>
      <h2>用量与配额</h2>
      <p class="hint">我的环境占了多少、全项目配额还剩多少、每个应用怎么分；数据来自环境服务实时总览，只读。</p>
    </header>
    ${quotas()}
    <div class="halves">
      ${block('按应用汇总', '我的环境', appTable())} ${block('宿主', '只读 · 全项目', hostList())}
    </div>
    ${block('最近部署', '最近 10 条 · 部署人 / 时间 / 版本', deployTable())}`;
}

function block(title: string, hint: string, content: unknown): TemplateResult {
  return html`
    <section class="card block" aria-label=${title}>
      <header class="row"><h3>${title}</h3><span class="hint">${hint}</span></header>
      ${content}
    </section>`;
}

function quotas(): TemplateResult {
  const { envs, running, vcpu, memMB, diskGB } = usageTotals();
  const { quota, usage } = state.overview ?? {};
  const own = `${envs} 个环境 · ${running} 个运行中 · ${fmtInt(vcpu)} vCPU · ${fmtMB(memMB)} · ${fmtInt(diskGB)} GB`;
  // Without a quota the used part is passed as 0 too, so the bar reads as unknown instead of
  // showing a use of nothing.
  const bar = (label: string, of: keyof Resources, format: (value: number) => string = fmtInt) =>
    quotaBar(label, quota ? usage?.[of] : 0, quota?.[of], format);
  return html`
    <section class="card block" aria-label="我的占用">
      <header class="row">
        <h3>我的占用</h3>
        <span class="hint">
          ${state.listReady ? own : '—'}
        </span>
      </header>
      <div class="quotas">
        ${bar('vCPU（全项目）', 'vcpu')} ${bar('内存（全项目）', 'memMB', fmtMB)}
        ${bar('磁盘（全项目）', 'diskGB', (value) => `${fmtInt(value)} GB`)} ${bar('环境数（全项目）', 'vms')}
      </div>
      <p class="hint">配额是全项目共享的只读数字；我的占用只统计绑定到我应用的环境。</p>
    </section>`;
}

/** How much of the whole is used, in percent with one decimal. */
export function shareOf(used: number, quota: number): number {
  // Multiplying by 1000 and dividing by 10 keeps one decimal: 37 of 96 gives 385.4, rounded 385,
  // so 38.5. Use above the quota stops at 100, which keeps the bar inside its frame, and a quota
  // of 0 gives 0 instead of a division by zero.
  return quota > 0 ? Math.min(100, Math.round((used / quota) * 1000) / 10) : 0;
}

function quotaBar(label: string, given: unknown, whole: unknown, format: (value: number) => string): TemplateResult {
  // Both may be undefined while the overview is unread; they become 0 here, and a quota of 0 is
  // what the text below calls unknown.
  const [used, quota] = [Number(given) || 0, Number(whole) || 0];
  const share = shareOf(used, quota);
  // The tone goes by the rounded share: 8996 of 10000 is rounded to 90 and is already `bad`.
  const tone = share >= 90 ? 'bad' : share >= 70 ? 'warn' : 'ok';
  return html`
    <div>
      <div class="row"><span class="grow">${label}</span><b>${format(used)} / ${format(quota)}</b></div>
      <span class="bar-share ${tone}" role="img" aria-label="${label} 已用 ${share}%"><i style="width:${share}%"></i></span>
      <span class="hint">${quota > 0 ? `剩余 ${format(Math.max(0, quota - used))} · 已用 ${share}%` : '配额未知'}</span>
    </div>`;
}

interface AppUsage extends Sums {
  appId: string | null;
  name: string;
  owner: string;
  /**
   * The latest deployment in the group, or empty when none of its environments has one.
   */
  deployedAt: string;
}

/** The largest first. */
export function usageByApp(): AppUsage[] {
  // An empty `appId` and a null one fall into the same group, that of the unbound environments. A
  // group exists only because a row is in it, so `rows[0]` and the last date are there. The dates
  // are sorted as text, which is the order of time only while they share one format.
  const groups = [...Map.groupBy(state.vms, ({ appId }) => appId || null)].map(([appId, rows]) => ({
    appId,
    name: rows[0]!.appName || appId || '未绑定应用',
    owner: rows.find(({ owner }) => owner.name)?.owner.name ?? '',
    deployedAt: rows
      .map(({ deployedAt }) => deployedAt ?? '')
      .toSorted()
      .at(-1)!,
    ...usageTotals(rows),
  }));
  // Largest means most vCPU; memory and disk don't count. Apps with equal vCPU go by name in
  // Chinese order.
  return groups.sort((a, b) => b.vcpu - a.vcpu || a.name.localeCompare(b.name, 'zh-CN'));
}

function appTable(): TemplateResult {
  const groups = usageByApp();
  if (!state.listReady) return unread(NO_LIST);
  if (!groups.length) return html`<p class="empty">还没有环境，申请通过后这里会按应用汇总。</p>`;
  return table(
    ['应用', '环境', '运行中', 'vCPU', '内存', '磁盘', '最近部署'],
    groups.map(({ appId, name, owner, envs, running, vcpu, memMB, diskGB, deployedAt }) => [
      html`<div>${name}</div><div class="hint">${appId ?? '—'}${owner && ` · ${owner}`}</div>`,
      ...[envs, running, fmtInt(vcpu), fmtMB(memMB), `${fmtInt(diskGB)} GB`, exactTime(deployedAt)],
    ]),
  );
}

/**
 * `why` is shown only once waiting is over, that is when the list has been read or a notice
 * stands.
 */
const unread = (why: string) => html`<p class="empty">${isWaiting() ? '加载中…' : why}</p>`;
const NO_LIST = '环境列表暂不可用。';

function hostList(): TemplateResult {
  // No overview and an overview without hosts look the same here.
  const hosts = state.overview?.hosts ?? [];
  if (!hosts.length) return unread('宿主总览暂不可用。');
  return html`
    <ul class="hosts">
      ${hosts.map(
        ({ id, name, driver, online, vms, maxVms, usage }) => html`
          <li>
            <i class="dot ${online ? 'on' : 'bad'}"></i>
            <div class="grow"><div>${name || id}</div><div class="hint">${id}${driver && ` · ${driver}`}</div></div>
            <div>
              <div>${online ? '在线' : '离线'} · ${vms}/${maxVms} 环境</div>
              <div class="hint">${fmtInt(usage.vcpu)}C / ${fmtMB(usage.memMB)} / ${fmtInt(usage.diskGB)} GB 已用</div>
            </div>
          </li>`,
      )}
    </ul>`;
}

function deployTable(): TemplateResult {
  const deployed = state.vms.filter(({ deployedAt }) => deployedAt);
  if (!state.listReady) return unread(NO_LIST);
  if (!deployed.length) return html`<p class="empty">还没有部署记录。</p>`;
  // `sort` works in place, but on the array that `filter` has just made, so `state.vms` keeps its
  // order.
  const recent = deployed.sort((a, b) => (a.deployedAt! < b.deployedAt! ? 1 : -1)).slice(0, DEPLOYS_SHOWN);
  return table(
    ['环境', '应用', '版本', '部署人', '时间'],
    recent.map((row) => [
      html`<div>${envName(row)}</div><div class="hint">${row.envId}</div>`,
      ...[row.appName || row.appId, row.appVersion, row.deployedBy, exactTime(row.deployedAt)],
    ]),
  );
}

/**
 * Cells are matched to titles by position alone, so a new column needs its title and its cell at
 * the same place.
 */
function table(titles: string[], rows: unknown[][]): TemplateResult {
  return html`
    <div class="scroll">
      <table>
        <thead><tr>${titles.map((title) => html`<th>${title}</th>`)}</tr></thead>
        <tbody>${rows.map((cells) => html`<tr>${cells.map((cell) => html`<td>${orDash(cell)}</td>`)}</tr>`)}</tbody>
      </table>
    </div>`;
}
