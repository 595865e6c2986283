// Goes through everything that a running gateway answers for the simulated business systems, which it resets once.
// node scripts/run.mjs scripts/integration.ts [address] [platform token]
import { checkAccess, checkControls, checkDevices, checkState, checkStatusStream } from './integration/engine.ts';
import { checkEvents, checkModels, checkPlans } from './integration/records.ts';
import { checkVideo } from './integration/video.ts';
import { namedGateway } from './lib/ask.ts';
import { checkList, endWith } from './lib/checks.ts';

/**
 * Sections run in the order written here. The fourth merely looks for audit rows and makes none
 * itself, so it belongs behind the sections that write and call.
 */
const SECTIONS = {
  '1) 健康与鉴权': checkAccess,
  '2) 目录与属性': checkDevices,
  '3) 控制抑制': checkControls,
  '4) 状态与审计': checkState,
  '5) 事件告警': checkEvents,
  '6) 预案': checkPlans,
  '7) 元数据': checkModels,
  '8) 视频通道': checkVideo,
  '9) SSE 订阅': checkStatusStream,
};

// SECTIONS has to be initialised before this call, while integration itself is hoisted.
await endWith(integration(), { says: '回归中断：', code: 1 });

async function integration(): Promise<boolean> {
  const gateway = namedGateway();
  const { check, results } = checkList();
  console.log(`\n[davudov integration] base=${gateway.base}\n`);
  for (const [index, [title, section]] of Object.entries(SECTIONS).entries()) {
    console.log(`${index ? '\n' : ''}${title}`);
    // One check serves all sections, so the totals run across them. A section that throws ends the
    // whole run instead of counting as one failure.
    await section({ ...gateway, check });
  }
  console.log(`\n结果：${results.passed} 通过，${results.failed.length} 失败`);
  if (results.failed.length) console.log(`失败项：${results.failed.map(({ name }) => name).join('、')}`);
  console.log();
  return results.failed.length === 0;
}
