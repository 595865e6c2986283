/*
 * Plays out failover cases on connectors built from altered routes files and prints how the call
 * went. Each scenario prints its heading, has `build` make a connector after the callback has
 * changed the file, invokes one capability and prints the attempts before it looks at `ok`. A
 * failed call is read from the `error` of the result and not caught. No connector is shared
 * between scenarios, but the fake server is handed in, so its mode and its hit count outlive the
 * call.
 */
import { asRecord, recordsIn } from '#common';
import type { AttemptRecord, InvokeFailure } from '../../invoke.ts';
import { formatDuration } from '../../text.ts';
import { attemptChain } from '../attempts.ts';
import { heading, labelled } from '../lines.ts';
import { type BuildConnector, DIRECT, setEndpointBase } from './connectors.ts';
import type { FakeServer } from './fake-server.ts';

export const WIDTH = 78;
export const line = labelled(10);

const TURN_LEFT = { cameraId: 'demo-camera-01', command: 'left' };

export function open(title: string): void {
  console.log();
  heading(title, WIDTH);
}

function printAttempts(attempts: AttemptRecord[]): void {
  line('尝试记录', attemptChain(attempts, { numbered: 5, reasons: true }));
}

function tellFailure({ error }: InvokeFailure): void {
  line('结果', `✘ 失败：${error.code} ${error.message}`);
}

export async function readMovesOn(build: BuildConnector, deadBase: string): Promise<void> {
  open('A. 读操作：首选端点连不上 → 自动降级到下一个候选');
  // Only the base of `iot-proxy` is replaced; another candidate keeps the base it had and can
  // still answer.
  const connector = await build((file) => setEndpointBase(file, 'iot-proxy', deadBase));
  const result = await connector.invoke('iot.engine.get_catalog', { projectCode: 'AB01' });
  printAttempts(result.attempts);
  if (!result.ok) return tellFailure(result);
  const lines = recordsIn(asRecord(result.output).lines);
  // A station is counted under the line that lists it: lines with 3 and 4 locations give 2 lines
  // and 7 stations, and a station on both lines counts twice.
  const stations = lines.flatMap((each) => recordsIn(each.locations));
  const { endpointId, endpointKind, elapsedMs } = result;
  line('结果', `✔ 成功，实际走了 ${endpointId}（${endpointKind}），耗时 ${formatDuration(elapsedMs)}`);
  line('数据', `线路 ${lines.length} 条 / 车站 ${stations.length} 个`);
  line('结论', '读操作降级 = 默认行为，业务代码完全感知不到端点切换。');
}

export async function writeStops(build: BuildConnector, deadBase: string): Promise<void> {
  open('B. 写操作：首选端点不可达 → 只试一次，立即报错（不自动换端点）');
  const connector = await build((file) => setEndpointBase(file, 'video-gw', deadBase));
  const result = await connector.invoke('video.ptz.control', TURN_LEFT);
  printAttempts(result.attempts);
  // The success branch has to return, because the lines below read `result.error`, which belongs
  // to the failed result.
  if (result.ok) {
    line('结果', `✔ 竟然成功了（说明首选端点其实是活的）：${result.endpointId}`);
    return;
  }
  const { code, message, writeNoRetry } = result.error;
  // An endpoint that was passed over has an attempt record too, told from a real try by its code
  // `write_no_retry`. Without such records the join gives an empty string and the line shows （无）.
  const skipped = result.attempts.filter((attempt) => attempt.code === 'write_no_retry');
  line('结果', `✘ 结构化失败：error.code=${code}，writeNoRetry=${writeNoRetry}`);
  line('提示文案', message);
  line('被跳过', skipped.map(({ endpointId }) => endpointId).join('、') || '（无）');
  line('结论', '写操作宁可失败也不换端点：云台“左转”若在两个端点各下发一次，设备会转两下。');
}

export async function writeMovesOnWhenNothingRan(build: BuildConnector, fake: FakeServer): Promise<void> {
  open("B'. 同一条写能力，改策略为 not_executed：仅当能证明请求没执行（404 未覆盖）才换端点");
  const connector = await build((file) => {
    setEndpointBase(file, 'video-gw', fake.base);
    file.writeFailoverPolicy = 'not_executed';
  });
  fake.setMode('notcovered');
  // `hits` may already be above zero, so it is read before the call and subtracted afterwards: 3
  // before and 4 after print 1.
  const before = fake.hits;
  const result = await connector.invoke('video.ptz.control', TURN_LEFT);
  printAttempts(result.attempts);
  const hits = fake.hits - before;
  console.log(`假服务命中 ${hits} 次（返回 404 no_route，即“这条路由我这儿没有”= 请求肯定没被执行）`);
  if (!result.ok) return tellFailure(result);
  line('结果', `✔ 成功降级到 ${result.endpointId}（默认策略 never 下这里是报错，见场景 B）`);
  line('结论', '放宽策略只在“路由未覆盖”这类可证明未执行的失败上生效，超时/5xx 依然不换端点。');
}

export async function allDown(build: BuildConnector, deadBase: string): Promise<void> {
  open('D. 全部候选都不可用 → 返回结构化错误（不抛异常，调用方决定怎么提示）');
  const connector = await build((file) => {
    setEndpointBase(file, 'iot-proxy', deadBase);
    // Both entries get the same dead base, so moving on from the first to the second cannot help.
    setEndpointBase(file, DIRECT, deadBase);
  });
  const result = await connector.invoke('iot.event.statistics');
  printAttempts(result.attempts);
  if (result.ok) return;
  const { code, message, retryable } = result.error;
  // Health is read after the call, so that the states and counts can reflect the failures it has
  // just caused.
  const breakers = connector.health().map(({ id, state, consecutiveFailures }) => {
    return `${id}=${state}（累计失败 ${consecutiveFailures}）`;
  });
  line('结果', `✘ error.code=${code}  retryable=${retryable}`);
  line('提示文案', message);
  line('熔断状态', breakers.join('，'));
  line('结论', '两个候选都被计数，读操作失败但带结构化错误码与可重试标记，日志/审计可直接落库。');
}
