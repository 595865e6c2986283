/*
 * Builds the start view together with the label, bar and foot that the page frame shows around all
 * views. What they draw comes from one `held` object in the closure of `overview`: the loader
 * registered under 'overview' fills it and calls `redraw`, and the drawing functions only read it.
 * The two answers are independent and may be missing, so figures fall back from one to the other
 * or to a dash. The environment id comes from outside, through `nameEnvironment`, and takes
 * precedence over the driver in the label.
 */
import { html, nothing, type TemplateResult } from 'lit';
import {
  type EnvHealth,
  type EnvOverview,
  envHealth,
  envOverview,
  type OverviewHost,
  type OverviewVm,
} from '#contracts/environments';
import { pageHead, pageState, type StatTile, statTiles, twoLines, type View } from '#kit';
import { ask, errText } from './api.ts';
import { ensure, provide, reload } from './loads.ts';
import { refreshButton } from './refresh-button.ts';
import { onlineTag, timeText, vmStatus } from './words.ts';

const MOST_SHOWN = 6;
const MISSING = '总览数据暂不可用，请刷新重试。';

/**
 * `loaded` says that an attempt has ended, not that it brought data: it may be true while both
 * answers are still null.
 */
interface Held {
  health: EnvHealth | null;
  overview: EnvOverview | null;
  /** What went wrong the last time, by path. */
  problems: string[];
  loaded: boolean;
}

export interface Overview {
  view: View;
  /** Which deployment this is, and how that is known. */
  environment: () => { text: string; tip: string };
  bar: () => TemplateResult;
  foot: () => TemplateResult;
  /** Shows which deployment this is, as its records say. */
  nameEnvironment: (id: string) => void;
}

export function overview(redraw: () => void): Overview {
  const held: Held = { health: null, overview: null, problems: [], loaded: false };
  let environmentId = '';

  // Registered while the view is being made, since `ensure` and `reload` expect the key to exist.
  // Failed replies are noted in `problems` rather than thrown, so the source counts as loaded:
  // coming back to the view doesn't ask again, but the refresh button does.
  provide('overview', async () => {
    const [health, all] = await Promise.all([ask(envHealth), ask(envOverview)]);
    // A failed reply leaves the earlier data in place, so the page goes on showing the last good
    // figures beside the problem.
    if (health.ok) held.health = health.data ?? null;
    if (all.ok) held.overview = all.data ?? null;
    held.problems = [
      ...(health.ok ? [] : [`/env/health：${errText(health)}`]),
      ...(all.ok ? [] : [`/env/overview：${errText(all)}`]),
    ];
    held.loaded = true;
    redraw();
  });

  // Read anew at each drawing. Without an id the label is '环境 —' until the first load has ended,
  // then the driver's name, or a dash if health brought none.
  const environment = () =>
    environmentId
      ? { text: `环境 ${environmentId}`, tip: '环境 ID 来自发布记录' }
      : {
          text: held.loaded ? `驱动 ${held.health?.driver ?? '—'}` : '环境 —',
          tip: '未获取到环境 ID，显示当前驱动',
        };

  return {
    view: {
      id: 'overview',
      label: '概览',
      group: '总览',
      enter: () => void ensure('overview'),
      draw: () => overviewView(held),
    },
    environment,
    bar: () => html`
      <a href="/center/#/env" target="_blank" rel="noreferrer">应用中心（只读视图） ↗</a>
      <a href="/market/console/">回市场控制台</a>`,
    foot: () => html`
      <div>环境服务 v${held.health?.version ?? '—'}</div>
      <div>驱动 ${held.health?.driver ?? '—'}</div>`,
    nameEnvironment(id) {
      environmentId = id;
      redraw();
    },
  };
}

function overviewView(held: Held): TemplateResult {
  const { overview, problems } = held;
  const asOf = overview?.asOf ? `数据时间 ${timeText(overview.asOf)}` : '公开只读';
  const tools = html`<span class="hint">${asOf}</span>${refreshButton('overview')}`;
  return html`
    ${pageHead({ title: '概览', line: '驱动、配额与用量总览；数据来自 /env/health 与 /env/overview（公开只读，不需要管理令牌）', tools })}
    ${problemView(problems)}
    ${statTiles(figures(held))}
    <div class="halves">
      ${summary('环境摘要', '#/env', held, overview?.vms, vmLine, '尚无环境。到「环境」页创建第一台。', true)}
      ${summary('宿主摘要', '#/hosts', held, overview?.hosts, hostLine, '还没有登记宿主。')}
    </div>`;
}

/**
 * There are two calls, hence at most two problems. One of them is a mild notice, as the other half
 * of the data did arrive; when both fail it becomes an alert with its own button to try again.
 */
function problemView(problems: string[]): TemplateResult | typeof nothing {
  if (problems.length === 0) return nothing;
  const text = problems.join('；');
  if (problems.length === 1) return html`<p class="notice warn" role="status">部分数据加载失败：${text}</p>`;
  const retry = () => void reload('overview');
  return html`
    <div class="notice bad" role="alert"><span class="grow">${text}</span>
      <button type="button" class="small" @click=${retry}>重试</button></div>`;
}

function figures({ health, overview }: Held): StatTile[] {
  // Both answers carry quota and adapter, so these tiles keep their values when only one call
  // succeeded.
  const quota = overview?.quota ?? health?.quota;
  const adapter = overview?.adapter ?? health?.adapter;
  // The empty defaults only keep the counting below from failing. The tiles test `overview`
  // itself, so missing data gives null and its note instead of a misleading 0.
  const { vms = [], hosts = [] } = overview ?? {};
  const running = vms.filter(({ status }) => status === 'running').length;
  const online = hosts.filter((host) => host.online === true).length;
  const none = '暂无总览数据';
  const used = (label: string, field: 'vcpu' | 'memMB' | 'diskGB', unit: string) =>
    usedTile(label, overview?.usage?.[field], quota?.[field], unit);
  return [
    {
      label: '驱动',
      value: health?.driver ?? overview?.driver,
      note: `版本 ${health?.version ?? '—'} · ${adapter?.available === false ? '驱动不可用' : '适配器就绪'}`,
    },
    { label: '配额 vCPU', value: quota?.vcpu, note: '总可用虚拟核' },
    { label: '配额内存', value: quota?.memMB, note: 'MB' },
    { label: '配额磁盘', value: quota?.diskGB, note: 'GB' },
    { label: '配额台数', value: quota?.vms, note: '个环境' },
    used('已用 vCPU', 'vcpu', '核'),
    used('已用内存', 'memMB', 'MB'),
    used('已用磁盘', 'diskGB', 'GB'),
    {
      label: '环境数量',
      value: overview && vms.length,
      note: overview ? `运行 ${running} · 停止 ${vms.length - running}` : none,
    },
    {
      label: '在线宿主',
      value: overview && `${online} / ${hosts.length}`,
      note: overview ? `在线 / 全部 · 离线 ${hosts.length - online}` : none,
    },
  ];
}

function usedTile(label: string, used: number | undefined, of: number | undefined, unit: string): StatTile {
  // Compares with undefined and not for truth, because a usage of 0 is a real figure.
  if (used === undefined) return { label, value: null, note: `${unit} · 暂无数据` };
  // A quota that is missing or 0 can't be divided by, so the tile shows the bare figure without a
  // share.
  if (!of || of <= 0) return { label, value: used, note: `${unit} · 配额未知` };
  // With 3 used of 8 the note says 38%, as 37.5 is rounded. Usage above the quota isn't capped
  // here: 10 of 8 says 125%.
  return { label, value: used, note: `${unit} · 占配额 ${Math.round((used / of) * 100)}%`, share: { used, of } };
}

function summary<Row>(
  title: string,
  href: string,
  { overview, loaded }: Held,
  rows: readonly Row[] = [],
  line: (row: Row) => TemplateResult,
  empty: string,
  countsRest = false,
): TemplateResult {
  // Eight environments leave a rest of 2. With six or fewer it is zero or negative, which the `>
  // 0` below hides. The hosts don't ask for this line, since its words speak of environments.
  const rest = countsRest ? rows.length - MOST_SHOWN : 0;
  // The order matters: `rows` defaults to an empty list, so without the first two tests a page
  // that is still loading, or has no data, would claim that there is nothing yet.
  const content = !loaded
    ? pageState({ state: 'loading' })
    : !overview
      ? pageState({ state: 'empty', text: MISSING })
      : rows.length === 0
        ? pageState({ state: 'empty', text: empty })
        : html`<ul class="summary">${rows.slice(0, MOST_SHOWN).map(line)}</ul>`;
  return html`
    <section class="card" aria-label=${title}>
      <header class="row"><h2 class="grow">${title}</h2><a href=${href}>查看全部</a></header>
      ${content}
      ${rest > 0 ? html`<p class="hint">另有 ${rest} 个环境，见「环境」页。</p>` : nothing}
    </section>`;
}

function vmLine({ id, name, cpu, memMB, diskGB, status }: OverviewVm): TemplateResult {
  const share = `${id} · ${cpu}C / ${memMB}MB / ${diskGB}GB`;
  return html`<li><div class="grow">${twoLines(name || '未命名环境', share)}</div>${vmStatus(status)}</li>`;
}

/**
 * Missing usage counts as 0 but a missing capacity is a dash, so a host that has reported neither
 * reads '0/—C'.
 */
function hostLine(host: OverviewHost): TemplateResult {
  const { id, name, driver, online, usage, cpu, memMB, maxVms } = host;
  const parts = [
    id,
    `驱动 ${driver || '—'}`,
    `${usage?.vcpu ?? 0}/${cpu ?? '—'}C`,
    `${usage?.memMB ?? 0}/${memMB ?? '—'}MB`,
    `${usage?.vms ?? 0}/${maxVms ?? '—'} 台`,
  ];
  return html`
    <li><div class="grow">${twoLines(name || id, parts.join(' · '))}</div>${onlineTag(online === true, 'plain')}</li>`;
}
