/*
 * Renders the state of the service as text that Prometheus can scrape. `metricsText` gathers
 * environments, journals, alerts and notifier counts into a list of families, and `inText` writes
 * each of them as its HELP and TYPE lines followed by the samples. Release and plan totals are
 * counted anew from the journals on each call, within the bounds of `HISTORY`.
 */
import type { EnvRelease } from '#contracts/environment-releases';
import type { Parts } from '../parts.ts';
import { lastOfEach } from '../release/release.ts';
import { usage } from '../store/quota.ts';

interface Family {
  name: string;
  type: 'gauge' | 'counter';
  help: string;
  /** One value, or one for each value of a label. */
  value: number | string | { label: string; values: Record<string, number> };
}

const HISTORY = { limit: 100_000, lines: 100_000 };

/** The service in figures, in the text format of Prometheus. */
export async function metricsText(
  parts: Pick<Parts, 'store' | 'settings' | 'releases' | 'plans' | 'alerts' | 'notifier'>,
): Promise<string> {
  const { store, settings, alerts, notifier } = parts;
  const vms = store.vms();
  const [releases, plans] = await Promise.all([
    parts.releases.newest({ ...HISTORY, match: lastOfEach() }),
    parts.plans.newest(HISTORY),
  ]);
  // Whatever is not running counts as stopped below, so the two add up: 5 environments with 3
  // running give 3 and 2.
  const running = vms.filter(({ status }) => status === 'running').length;
  // Quota and usage pass through the same picker, so both families carry the same four `resource`
  // labels and can be compared.
  const byResource = ({ vcpu, memMB, diskGB, vms }: typeof settings.quota) => ({
    label: 'resource',
    values: { vcpu, memMB, diskGB, vms },
  });
  const families: Family[] = [
    { name: 'up', type: 'gauge', help: '环境管理服务在线', value: 1 },
    {
      name: 'vms',
      type: 'gauge',
      help: '环境数量（按状态）',
      value: { label: 'status', values: { running, stopped: vms.length - running } },
    },
    { name: 'quota', type: 'gauge', help: '配额', value: byResource(settings.quota) },
    { name: 'usage', type: 'gauge', help: '已用配额', value: byResource(usage(vms)) },
    { name: 'releases_total', type: 'counter', help: '发布次数（按结果）', value: byResult(releases) },
    {
      name: 'release_duration_seconds_sum',
      type: 'counter',
      help: '发布步骤累计耗时',
      value: (releases.reduce((sum, release) => sum + durationOf(release), 0) / 1000).toFixed(3),
    },
    { name: 'plans_total', type: 'counter', help: '灰度计划数（按结果）', value: byResult(plans) },
    {
      name: 'alert_notify_total',
      type: 'counter',
      help: '告警外送次数（按结果）',
      value: { label: 'result', values: notifier.counts },
    },
    {
      name: 'alerts_open',
      type: 'gauge',
      help: '未解决告警数（open + acked）',
      value: alerts.all().filter(({ status }) => status !== 'resolved').length,
    },
    ...lastRelease(releases[0]),
  ];
  return families.map(inText).join('');
}

/**
 * A record counts as ok only when the field is exactly true. The rest are failures, so both values
 * add up to the number of records.
 */
function byResult(records: { ok: boolean }[]): Family['value'] {
  const ok = records.filter((record) => record.ok === true).length;
  return { label: 'result', values: { ok, fail: records.length - ok } };
}

/**
 * A release without steps gives 0, and a step whose `ms` is not a finite number adds nothing;
 * otherwise one such step would turn the whole sum into NaN.
 */
function durationOf({ steps }: EnvRelease): number {
  return (steps ?? []).reduce((sum, { ms }) => sum + (Number.isFinite(ms) ? ms : 0), 0);
}

function lastRelease(last: EnvRelease | undefined): Family[] {
  // Before the first release both families are left out instead of showing a failure at time 0.
  if (!last) return [];
  // A date that cannot be parsed gives NaN, which `|| 0` turns into 0.
  const seconds = Math.floor(Date.parse(last.at) / 1000) || 0;
  return [
    { name: 'last_release_ok', type: 'gauge', help: '最近一次发布是否成功', value: last.ok === true ? 1 : 0 },
    { name: 'last_release_timestamp_seconds', type: 'gauge', help: '最近一次发布时间', value: seconds },
  ];
}

function inText({ name: short, type, help, value }: Family): string {
  const name = `davudov_env_${short}`;
  const samples =
    typeof value === 'object'
      ? Object.entries(value.values).map(([key, count]) => `${name}{${value.label}="${key}"} ${count}`)
      : [`${name} ${value}`];
  // The empty last item ends the text with a line break, so the families can be joined with
  // nothing between them.
  return [`# HELP ${name} ${help}`, `# TYPE ${name} ${type}`, ...samples, ''].join('\n');
}
