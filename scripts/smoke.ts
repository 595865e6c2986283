// Checks that a running gateway answers, together with the simulated business systems in it.
// node scripts/run.mjs scripts/smoke.ts [address] [platform token]
import { recordsIn } from '#common';
import { namedGateway } from './lib/ask.ts';
import { checkList, endWith } from './lib/checks.ts';

/**
 * Has to stand above the call of smoke: the function is hoisted, but this constant can't be read
 * before its line has run.
 */
const NORTHBOUND = '/qx-hmi-service/v2';

await endWith(smoke(), { says: '冒烟中断：', code: 1 });

async function smoke(): Promise<boolean> {
  const { base, ask } = namedGateway();
  const { check, results } = checkList();
  console.log(`\n[davudov smoke] base=${base}\n`);

  const health = await ask('GET', '/health', { anonymous: true });
  check('health 返回 up', health.json?.data?.status === 'up', `status=${health.status}`);

  // The same address is asked again below without the anonymous option, so a failure of this check
  // alone points at the handling of calls without a token.
  const unnamed = await ask('POST', `${NORTHBOUND}/engine/catalog`, { body: {}, anonymous: true });
  check('无 token 回环放行（B1：前端不持有平台令牌）', unnamed.status === 200, `status=${unnamed.status}`);

  const place = { projectCode: 'PJ01', locationCode: 'STA' };
  const catalog = await ask('POST', `${NORTHBOUND}/engine/catalog`, { body: place });
  // Stations come from the first project in the reply; a STA in a second one would not be found.
  const stations = recordsIn(recordsIn(catalog.json?.data?.projects)[0]?.locations);
  const codes = stations.map(({ code }) => code);
  check('engine/catalog 返回车站', codes.includes('STA'), JSON.stringify(codes));
  // Flattens station, system and subsystem into one list, so PUMP01 may sit at any station of that
  // project.
  const devices = stations
    .flatMap(({ systems }) => recordsIn(systems))
    .flatMap(({ subSystems }) => recordsIn(subSystems))
    .flatMap((part) => recordsIn(part.devices));
  check(
    '目录包含 PUMP01',
    devices.some(({ code }) => code === 'PUMP01'),
  );

  const reading = await ask('POST', `${NORTHBOUND}/engine/properties`, { body: { deviceCode: 'PUMP01' } });
  // A reply without properties ends as an empty object with 0 keys, which fails the check instead
  // of throwing and cutting off the later ones.
  const props = reading.json?.data?.properties?.[0]?.props;
  check('engine/properties 返回属性', Object.keys(props ?? {}).length > 0, JSON.stringify(props));

  // The wide time range keeps old events in. The page size limits the rows, while the check reads
  // the total.
  const ever = 'startTime=0&endTime=9999999999999&page=1&pageSize=10';
  const events = await ask('GET', `${NORTHBOUND}/event/query?${ever}`);
  const total = events.json?.data?.total ?? 0;
  check('event/query 有事件', total > 0, `total=${total}`);

  const video = await ask('GET', `${NORTHBOUND}/video/catalog`);
  check('video/catalog 有摄像头', recordsIn(video.json?.data?.cameras).length > 0);

  const stream = await ask('POST', `${NORTHBOUND}/video/stream/realtime`, { body: { cameraId: 'CAM-STA-001' } });
  const address = stream.json?.data?.streamUrl;
  check('video/stream/realtime 返回 streamUrl', typeof address === 'string', address);

  // One reply without a numeric code fails this, also when its own check above has passed.
  const inOneForm = [catalog, reading, events, video].every(({ json }) => typeof json?.code === 'number');
  check('统一响应信封 { code, message, data }', inOneForm);

  console.log(`\n结果：${results.passed} 通过，${results.failed.length} 失败\n`);
  return results.failed.length === 0;
}
