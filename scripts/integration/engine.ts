/*
 * Checks access, devices, held controls, audit rows and the status stream of a running gateway.
 * The sections share no variables; each gets ask and check from its context, and what ties them
 * together is the state of the gateway. checkDevices resets the simulated systems before it
 * writes, checkControls holds a pump and releases it again, and checkState afterwards only counts
 * the audit rows it finds.
 */
import { recordsIn } from '#common';
import { open, succeeded } from '../lib/ask.ts';
import { type Context, NORTHBOUND, operator, shown } from './context.ts';

const ENGINE = `${NORTHBOUND}/engine`;

export async function checkAccess({ ask, check }: Context): Promise<void> {
  const health = await ask('GET', '/health', { anonymous: true });
  check('health up', health.json?.data?.status === 'up');
  const unnamed = await ask('POST', `${ENGINE}/catalog`, { body: {}, anonymous: true });
  check('无 token 回环放行（B1）', unnamed.status === 200);
  // The route that has just let a caller in without a token must still refuse one who brings a
  // wrong token.
  const wrong = await ask('POST', `${ENGINE}/catalog`, { body: {}, headers: { authorization: 'AppToken wrong' } });
  check('错 token → 401', wrong.status === 401);
}

export async function checkDevices({ ask, check }: Context): Promise<void> {
  const place = { projectCode: 'PJ01', locationCode: 'STA' };
  const catalog = await ask('POST', `${ENGINE}/catalog`, { body: place });
  // Devices lie four levels below a project. Only the first project is walked, since the request
  // names a single one.
  const devices = recordsIn(recordsIn(catalog.json?.data?.projects)[0]?.locations)
    .flatMap(({ systems }) => recordsIn(systems))
    .flatMap(({ subSystems }) => recordsIn(subSystems))
    .flatMap((part) => recordsIn(part.devices));
  check('目录含设备', devices.length > 0, `devices=${devices.length}`);

  await ask('POST', '/sim/reset'); // simulated values would hide what is written below
  const deviceCode = 'PUMP01';
  // Asks the gateway anew at each call, so the value after the write is not a remembered one.
  const status = async () => {
    const { json } = await ask('POST', `${ENGINE}/properties`, { body: { deviceCode } });
    return json?.data?.properties?.[0]?.props?.APumpStatus;
  };
  const before = await status();
  // Zero is a proper status, so the value is compared with undefined and null instead of being
  // tested for truth.
  check('属性可读', before !== undefined && before !== null, `APumpStatus=${before}`);
  // The reply to the write is not looked at; reading the value back decides.
  await ask('POST', `${ENGINE}/properties/set`, { body: { deviceCode, properties: { APumpStatus: 0 }, operator } });
  const after = await status();
  check('写后属性回显（写入生效）', after === 0, `APumpStatus=${after}`);
}

export async function checkControls({ ask, check }: Context): Promise<void> {
  const pump = { deviceCode: 'PUMP02', operator };
  // The same call is made under the hold and after it, so that the hold alone explains a different
  // answer.
  const start = () => ask('POST', `${ENGINE}/service/call`, { body: { ...pump, serviceCode: 'start' } });
  const suppression = `${ENGINE}/device/control-suppression`;

  await ask('POST', `${suppression}/set`, { body: { ...pump, reason: '集成回归' } });
  const held = await start();
  check('抑制中调用被拒（业务错误码）', held.json?.errorCode, JSON.stringify(held.json));

  await ask('POST', `${suppression}/cancel`, { body: pump });
  const called = await start();
  const data = called.json?.data;
  check('解除抑制后可调用', succeeded(called) && (data?.commandId || data?.status), JSON.stringify(data));
}

export async function checkState({ ask, check }: Context): Promise<void> {
  const { json } = await ask('GET', '/__state');
  const audits = recordsIn(json?.data?.audits).length;
  check('/__state 有审计行', audits > 0, `audits=${audits}`);
}

export async function checkStatusStream({ base, credential, check }: Context): Promise<void> {
  const reply = await open(`${base}${ENGINE}/status/subscribe`, { accept: 'text/event-stream', ...credential() });
  const type = reply.headers.get('content-type') ?? '';
  check('SSE 返回事件流', type.includes('text/event-stream'), type);
  const reader = reply.body!.getReader();
  // Takes just the first chunk: an event stream stays open, and waiting for its end could hang the
  // run.
  const { value } = await reader.read();
  const text = new TextDecoder().decode(value);
  check('SSE 有数据帧', text.includes('data:'), shown(text, 80));
  // Lets go of the connection, which would otherwise stay open after the section.
  await reader.cancel();
}
