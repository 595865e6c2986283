/*
 * Describes the demo's calls as data, each with a `show` that prints the output of a success, and
 * plays the failover case separately. `scenariosOf` builds the descriptions without calling
 * anything; the code that runs them invokes the capability and hands the result to `show`.
 * `showFailover` makes its own call, since it needs a connector with another proxy base and prints
 * both outcomes itself. Outputs have no fixed type, so they pass through `asRecord` and
 * `recordsIn` before fields are read.
 */
import { asRecord, isAbsent, recordsIn, textOf } from '#common';
import { createConnector } from '../../connector.ts';
import type { InvokeSuccess } from '../../invoke.ts';
import { formatDuration, formatTime, renderTable } from '../../text.ts';
import { findClosedBase } from '../closed-base.ts';
import { heading } from '../lines.ts';
import { printDeviceTree } from './device-tree.ts';
import type { DemoOptions } from './options.ts';
import { chain, faultText, line, type Scenario, WIDTH } from './scenario.ts';

const DAY_MS = 86_400_000;
const SEVERITY_LABEL: Record<string, string> = { critical: '严重', major: '重要', minor: '次要', notice: '提示' };

export function scenariosOf({ project, pageSize }: DemoOptions): Scenario[] {
  // The clock is read once for both ends, which makes the range exactly one day. It is fixed here,
  // when the list is built, and not when the call is made.
  const now = Date.now();
  return [catalogue(project), alerts(now - DAY_MS, now, pageSize), cameras(), plans(project)];
}

/**
 * With an empty project the argument is left out, which asks for all lines; `plans` falls back to
 * a fixed code instead.
 */
function catalogue(project: string): Scenario {
  return {
    title: '场景一：engine/catalog —— 能力 id 里没有 URL，走哪条路由由 routes.json 决定',
    capabilityId: 'iot.engine.get_catalog',
    args: project ? { projectCode: project } : {},
    tellAttempts: true,
    show({ attempts, endpointId, endpointKind, elapsedMs, output }) {
      line('调用链路', chain(attempts));
      line('选用端点', `${endpointId}（${endpointKind}）\u3000总耗时 ${formatDuration(elapsedMs)}`);
      console.log('映射后字段    output.lines ← 接口 data.projects（responseMap 生效）\n');
      const devices = printDeviceTree(asRecord(output).lines);
      console.log();
      line('设备合计', `${devices} 台（真实来自 Mock 种子数据）`);
    },
  };
}

function alerts(from: number, to: number, pageSize: number): Scenario {
  return {
    title: '场景二：event/query —— 字段名搬到能力语义，前 3 条告警',
    capabilityId: 'iot.event.query',
    args: { from, to, pageSize },
    tellAttempts: true,
    show({ attempts, output }) {
      // Inside `show` the name `alerts` is the list from the output and hides the function around
      // it.
      const { total, alerts } = asRecord(output);
      line('调用链路', chain(attempts));
      line('时间范围', `${formatTime(from)} ~ ${formatTime(to)}（最近 24 小时），总数 ${textOf(total)} 条`);
      // Cuts the table to the size asked for, even if the reply holds more.
      const rows = recordsIn(alerts).slice(0, pageSize);
      // A missing time becomes a dash before `formatTime` is called. A severity without a label is
      // shown as it came: `major` gives 重要, while `other` stays `other`.
      const cells = rows.map(({ occurredAt, severity, stationName, deviceName, text, eventType }) => [
        isAbsent(occurredAt) ? '—' : formatTime(occurredAt),
        ...[SEVERITY_LABEL[textOf(severity)] ?? severity, stationName, deviceName, text, eventType].map(orDash),
      ]);
      console.log(`\n${renderTable(['时间', '等级', '车站', '设备', '描述', '类型'], cells)}`);
    },
  };
}

/**
 * The test is on the text, so a value whose text is empty gets the dash too.
 */
function orDash(value: unknown): string {
  return textOf(value) || '—';
}

/**
 * `tellAttempts` is left out, so a failure prints its error without the attempts.
 */
function cameras(): Scenario {
  return {
    title: '场景三：视频能力（只演示“路由可达 + 路由表覆盖”，不拉流）',
    capabilityId: 'video.camera.catalog',
    args: {},
    show({ output, endpointId, elapsedMs }) {
      const found = recordsIn(asRecord(output).cameras);
      const names = found.map(({ cameraId, name }) => `${textOf(cameraId)}(${textOf(name)})`);
      line('摄像头', `${found.length} 路：${names.join('、') || '（无）'}`);
      line('选用端点', `${endpointId}\u3000耗时 ${formatDuration(elapsedMs)}`);
    },
  };
}

function plans(project: string): Scenario {
  return {
    title: '场景四：iot.plan.get_list —— “新增一个接口”只在 routes.json 加一行映射（不改代码）',
    capabilityId: 'iot.plan.get_list',
    args: { projectCode: project || 'AB01' },
    show({ attempts, output, data }) {
      line('调用链路', chain(attempts));
      // The category may be a single value, a list or missing: `a` gives `a`, `['a', 'b']` gives
      // `a/b`, and null gives an empty cell.
      const rows = recordsIn(asRecord(output).plans).map(({ planCode, name, enabled, category, updateTime }) => [
        planCode,
        name,
        enabled ? '启用' : '停用',
        [category ?? []].flat().join('/'),
        isAbsent(updateTime) ? '—' : formatTime(updateTime),
      ]);
      console.log(`\n${renderTable(['预案编码', '名称', '状态', '分类', '更新时间'], rows)}\n`);
      const sizes = `接口原始 data ${jsonBytes(data)} 字节 → 能力输出 ${jsonBytes(output)} 字节`;
      line('字段裁剪', `${sizes}（responseMap 只保留 5 个摘要字段，裁掉 nodes/表达式树）`);
    },
  };
}

/**
 * Measures the value serialised again as UTF-8, not the bytes that were transferred; a string of
 * one Chinese character counts 5, with its quotes. `JSON.stringify(undefined)` gives undefined,
 * for which the empty string yields 0.
 */
function jsonBytes(value: InvokeSuccess['data']): number {
  return Buffer.byteLength(JSON.stringify(value) ?? '');
}

/** A connector of its own, so that the breakers of the others don't play into it. */
export async function showFailover({ routes, env }: DemoOptions): Promise<void> {
  heading('场景五：降级链路（构造演示：把首选端点临时指向一个已关闭端口，不动共享 Mock）', WIDTH);
  const closed = await findClosedBase();
  // The closed base comes after the spread, so it wins over one set with `--proxy-base`; the other
  // bases stay as given.
  const connector = await createConnector({ routesPath: routes, env: { ...env, DAVUDOV_PROXY_BASE: closed } });
  const now = Date.now();
  const result = await connector.invoke('iot.event.statistics', { from: now - DAY_MS, to: now });
  line('首选端点', `iot-proxy → ${closed}（端口已关闭）`);
  line('调用链路', chain(result.attempts));
  if (result.ok) {
    line('结果', `✔ 降级到 ${result.endpointId} 成功，业务无感（熔断/优先级全自动）`);
    line('返回', `total=${orDash(asRecord(result.output).total)}（读操作可以安全降级）`);
  } else {
    line('结果', `✘ ${faultText(result)}`);
  }
  console.log();
}
