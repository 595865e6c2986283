/*
 * Shows all environments with the quota, the alerts and the hosts around them. The reply itself
 * can say that the environment service is out of reach; `took` and `shown` both test for that, and
 * `unknown` then stands in for the whole page, so an outage never looks like zero environments.
 * Otherwise `took` fills the one table that `overview` places among its cards. Creating an
 * environment or setting a type reloads the page, which brings the counts up to date as well.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { Alert } from '#contracts/environment-alerts';
import type { EnvOverview, HostView, OverviewVm, Resources } from '#contracts/environments';
import { type CenterEnvs, centerEnvs } from '#contracts/market-center-views';
import { dataTable, goTo, orDash, statTiles, statusTag, twoLines } from '#kit';
import { card } from '../../shared/blocks.ts';
import { away, banner, empty, head, rowsTable } from '../parts.ts';
import { notGathered, type Screen, screen } from '../screen.ts';
import { page } from '../session.ts';
import { envTypeBadge, secondTime } from '../words.ts';
import { createEnvironment, typeButton } from './dialogs.ts';

const CONSOLE = '/env/console/';

/** All environments, the machines that they run on, and what is wrong with them. */
export function environmentList(): Screen {
  // Lives as long as the screen, not one render, so `shown` can place the same element each time.
  const table = dataTable<OverviewVm>({
    label: '环境',
    key: ({ id }) => id,
    open: { label: ({ name, id }) => name || id, run: ({ id }) => goTo(`#/env/${encodeURIComponent(id)}`) },
    columns: [
      {
        title: '环境',
        class: 'long',
        value: ({ name, id }) => name || id,
        cell: ({ name, id }) => twoLines(name || id, id),
      },
      {
        title: '类型',
        // The plain type goes beside the cell, whose content is a badge with the source under it.
        value: ({ envType }) => envType,
        cell: ({ envType, envTypeSource }) => twoLines(envTypeBadge(envType), envTypeSource),
      },
      {
        title: '状态',
        value: ({ status }) => status,
        cell: ({ status }) => (status === 'running' ? statusTag('ok', '运行中') : statusTag('plain', '已停止')),
      },
      { title: '规格', cell: sizeText },
      {
        title: '应用 / 版本',
        value: ({ appId }) => appId,
        cell: ({ appId, appVersion }) => twoLines(orDash(appId), appVersion),
      },
      { title: '端口', cell: () => '—' }, // no list of environments names them
      { title: '操作', class: 'actions', cell: (vm) => (vm.envType ? nothing : typeButton(vm)) },
    ],
    empty: () => empty('没有环境', '点右上「新建环境」'),
  });
  return screen({
    from: () => [centerEnvs],
    // A request can succeed and still carry `ok: false`, and such a reply has no environments to
    // show. The table is left alone then, since `shown` does not place it.
    took: (found) => found.ok !== false && table.show(found.vms),
    shown: (found) => (found.ok === false ? unknown(found) : overview(found, found.asOf, table.element)),
    failed: notGathered('环境总览'),
  });
}

/**
 * Two cores, 4096 MB and 40 GB read "2C/4096MB/40G". The page of a single environment uses it too.
 */
export const sizeText = ({ cpu, memMB, diskGB }: Pick<OverviewVm, 'cpu' | 'memMB' | 'diskGB'>) =>
  `${cpu}C/${memMB}MB/${diskGB}G`;

/**
 * The reply once `ok: false` is ruled out. `unknown` takes the other half, so the compiler makes
 * sure that neither function gets the wrong one.
 */
type Known = Exclude<CenterEnvs, { ok: false }>;

function unknown({ error, message }: Exclude<CenterEnvs, Known>): TemplateResult {
  return html`
    ${head({ title: '环境总览', line: '只读', mode: '只读' })}
    ${banner('bad', `环境服务不可达（${error || 'env_unreachable'}）：${message}`)}
    ${empty(
      '环境数据不可用',
      html`这不是"0 台环境"。请检查 MARKET_ENV_BASE 与环境服务进程；写操作请回 <a href=${CONSOLE}>环境台</a>。`,
    )}`;
}

function overview(found: Known, asOf: string, table: HTMLElement): TemplateResult {
  const { stale, unclassified, quota, usage, alerts, hosts } = found;
  // A dialog that is closed without creating anything leaves the page alone.
  const create = async () => {
    if (await createEnvironment()) page.reload();
  };
  return html`
    ${head({
      title: '环境总览',
      line: `${secondTime(asOf)} · 未分类 ${unclassified} 个 · envType 由建环境时手选，系统不推断`,
      tools: html`<button type="button" class="primary" @click=${create}>新建环境</button> ${away('去环境台操作', CONSOLE)}`,
    })}
    ${stale ? banner('info', '部分环境数据不可达（stale）：下列数字可能不完整。') : nothing}
    ${
      unclassified > 0
        ? banner(
            'warn',
            `有 ${unclassified} 个环境未分类：生产门控会因此阻塞（env_type_unclassified）。请点「设置类型」手选。`,
          )
        : nothing
    }
    ${card({ title: '资源配额', hint: 'T0 单机 4C8G 底线：一宿主多环境', content: quotas(usage, quota) })}
    ${card({ title: '环境', hint: '类型需建环境时手选 / 事后可改', content: table })}
    <div class="halves">${alertCard(alerts)}${hostCard(hosts)}</div>`;
}

/**
 * Each name is looked up in both the usage and the quota. The unit follows the number directly,
 * which is why the last one brings its own space.
 */
const RESOURCES: [name: keyof Resources, label: string, unit: string][] = [
  ['vcpu', 'vCPU', 'C'],
  ['memMB', '内存', 'MB'],
  ['diskGB', '磁盘', 'G'],
  ['vms', '环境数', ' 台'],
];

/**
 * Either side may be null. The text marks a missing number through `orDash`, while the share has
 * to be a number and counts it as 0. Three cores used of eight give "3/8C" and a share of 3 of 8.
 */
function quotas(usage: EnvOverview['usage'] | null, quota: EnvOverview['quota'] | null): TemplateResult {
  return statTiles(
    RESOURCES.map(([name, label, unit]) => ({
      label,
      value: `${orDash(usage?.[name])}/${orDash(quota?.[name])}${unit}`,
      share: { used: usage?.[name] ?? 0, of: quota?.[name] ?? 0 },
    })),
  );
}

/**
 * The card takes the first six in the order in which they come; nothing here sorts them by
 * severity.
 */
const SHOWN_ALERTS = 6;
/**
 * A severity that is not in this table is shown as a plain tag with its own word, so a new one
 * needs no change here to appear.
 */
const SEVERITIES: Record<string, readonly ['bad' | 'warn' | 'plain', string]> = {
  high: ['bad', '高'],
  medium: ['warn', '中'],
  low: ['plain', '低'],
};

function alertCard(alerts: readonly Alert[]): TemplateResult {
  return card({
    title: '告警',
    content: alerts.length
      ? html`
        <ul class="lines">
          ${alerts.slice(0, SHOWN_ALERTS).map(
            ({ severity, rule, message, status }) => html`
              <li>
                ${statusTag(...(SEVERITIES[severity] ?? (['plain', severity] as const)))}
                <span class="grow"><code>${rule}</code> ${message}</span>
                <span class="hint whole">${status === 'open' ? '未恢复' : '已确认'}</span>
              </li>`,
          )}
        </ul>`
      : empty('没有告警'),
  });
}

/**
 * Missing usage counts as 0, but a missing limit goes through `orDash`, so that it is not read as
 * a limit of none. Two of 8 cores and 3 of 10 environments read "2/8C · 3/10 台". An empty list is
 * put down to missing data, not to there being no hosts.
 */
function hostCard(hosts: readonly HostView[]): TemplateResult {
  const rows = hosts.map(({ id, name, driver, online, executable, usage, cpu, vms, maxVms }) => [
    twoLines(name || id, id),
    orDash(driver),
    online ? statusTag('ok', '在线') : statusTag('bad', '离线'),
    executable ? '可执行' : '只登记',
    `${usage?.vcpu ?? 0}/${orDash(cpu)}C · ${vms ?? 0}/${orDash(maxVms)} 台`,
  ]);
  return card({
    title: '宿主与 Agent',
    hint: '华为云 Stack / VMware / PVE 走 agent，不是 K8s',
    content: rows.length
      ? rowsTable('宿主与 Agent', ['宿主', '驱动', '状态', '可调度', '用量'], rows)
      : empty('宿主数据不可用'),
  });
}
