/*
 * Checks who may do what, whether the audit trail shows it, and whether the client's pages work on
 * top of it. The decisions come first, through calls under several demo apps whose status and
 * reason are compared. The trail section makes its own calls before it queries the audit, so its
 * entries don't depend on the earlier section. The pages are judged by their text and script, not
 * run in a browser.
 */
import fs from 'node:fs';
import { asRecord, describeError, type FetchResult, recordsIn } from '#common';
import { succeeded } from '../lib/ask.ts';
import { DEVICE, type Lab, pageText, READ, SECOND_DEVICE, scriptText } from './lab.ts';

const SET = 'device.set_property';
const START = { deviceCode: DEVICE, code: 'APumpStartStopControl', value: 1 };

export async function checkRights(lab: Lab): Promise<void> {
  await checkDecisions(lab);
  await checkTrail(lab);
  await checkPages(lab);
}

async function checkDecisions({ invoke, record }: Lab): Promise<void> {
  const refused = async (id: string, title: string, appId: string, reason: string, deviceCode: string = DEVICE) => {
    const { status, json } = await invoke(appId, READ, { deviceCode });
    // An empty `reason` accepts any 403, as for the expired grant below; otherwise the reason must
    // match exactly.
    const isRight = status === 403 && (!reason || json?.reason === reason);
    record(id, title, isRight, `status=${status} reason=${json?.reason}`);
  };
  await refused('C-01', '无 Grant 拒绝', 'app-nogrant', 'capability_denied');
  const { status, json } = await invoke('demo-app', READ, { deviceCode: DEVICE });
  const props = recordsIn(json?.data?.properties).length;
  record('C-02', '有 Grant 放行', status === 200 && props > 0, `status=${status} props=${props}`);
  await refused('C-03', '越界设备拒绝', 'app-single', 'device_not_allowed', SECOND_DEVICE);

  const write = await invoke('demo-app', SET, START);
  const { requiresApproval, executed } = asRecord(write.json?.data);
  // The write must be accepted but not carried out: 202, with both flags present as real booleans.
  // A missing `executed` fails, since undefined isn't `false`.
  const isHeld = write.status === 202 && requiresApproval === true && executed === false;
  const told = `status=${write.status} approval=${requiresApproval} executed=${executed}`;
  record('C-04', '写操作转审批（不下发）', isHeld, told);
  await refused('C-05', '过期 Grant 拒绝', 'app-expired', '');
  await refused('C-06', '时间窗外拒绝', 'app-night', 'outside_time_window');
}

async function checkTrail({ ask, invoke, record }: Lab): Promise<void> {
  const entries = async (query: string) => {
    const reply = await ask('GET', `/audit?${query}`);
    return { reply, records: recordsIn(reply.json?.data?.records) };
  };
  // Makes the call whose trace is looked for next; the audit query alone would leave no such
  // entry.
  await invoke('demo-app', READ, { deviceCode: DEVICE });
  const done = await entries(`outcome=success&capabilityId=${READ}&limit=5`);
  const isKept = done.reply.status === 200 && done.records.length > 0;
  record('D-01', '成功调用留痕', isKept, `records=${done.records.length}`);

  await invoke('app-nogrant', READ, { deviceCode: DEVICE });
  const { records: denied } = await entries('outcome=denied&appId=app-nogrant&limit=5');
  const reason = denied[0]?.reason;
  record('D-02', '拒绝也留痕', reason === 'capability_denied', `records=${denied.length} reason=${reason}`);

  await invoke('demo-app', SET, START);
  const { records: held } = await entries(`capabilityId=${SET}&outcome=approval_required&limit=1`);
  const params = asRecord(held[0]?.params);
  // The value sent is 1, so it may appear neither as a key of the summary nor anywhere in the
  // serialised entry.
  const isSilent = !('value' in params) && !/"value":\s*1/.test(JSON.stringify(held[0]));
  // The code that was to be written must still be named. This also keeps an absent entry from
  // passing, which would otherwise look silent.
  const isNamed = Array.isArray(params.codes) && params.codes.includes(START.code);
  record('D-03', '参数摘要不泄密', isSilent && isNamed, `keys=${Object.keys(params).join(',')}`);

  const { reply, records } = await entries(`deviceCode=${DEVICE}&limit=20`);
  // `every` is true for an empty list, hence the check of the length.
  const isOne = records.length > 0 && records.every(({ deviceCode }) => deviceCode === DEVICE);
  record('D-04', '可按设备查', isOne, `records=${records.length}`);
  record('D-05', '持久化（JSONL 落盘）', ...sizeOf(reply));
}

function sizeOf({ json }: FetchResult): [boolean, string] {
  // The path comes from the gateway's reply but is opened on this machine, so the item can pass
  // only where both see the same disk. A reply without a path leads to the catch and a failed
  // item, not an abort.
  const file = String(json?.data?.file);
  try {
    const { size } = fs.statSync(file);
    return [size > 0, `${Math.round(size / 1024)}KB @${file}`];
  } catch (error) {
    return [false, `stat failed: ${describeError(error)}`];
  }
}

async function checkPages(lab: Lab): Promise<void> {
  const { ask, invoke, page, record } = lab;
  const real = await page('real.html', 5000);
  record('E-01', '实况页可访问', real.ok, real.error ? '静态服务未启动' : `status=${real.status}`);
  // The checks below search for names such as `SAMPLE_MS` and `loadMock`, which is why they need
  // the script as written and not the shortened one.
  const script = await scriptText(lab, 'real');
  // Matches the source literally: renaming `SAMPLE_MS` or `load` in the page, or writing the
  // interval as a number, fails the item though the page still refreshes.
  const repeats = /\bSAMPLE_MS\s*=\s*1000\b/.test(script) && /setInterval\(\s*load\s*,\s*SAMPLE_MS\s*\)/.test(script);
  record('E-02', '1 秒自动刷新', repeats, repeats ? 'SAMPLE_MS=1000 + setInterval' : '未找到刷新逻辑');
  const asksCapabilities = ['device.list', READ].every((id) => script.includes(`/cap/${id}/invoke`));
  record('E-03', '页面走能力 API', asksCapabilities, asksCapabilities ? '调用 /cap/device.*' : '仍直连旧接口');

  // The second device is expected to be offline; the read must still succeed and say so. If it
  // happens to be online, the item fails.
  const away = await invoke('demo-app', READ, { deviceCode: SECOND_DEVICE });
  const online = away.json?.data?.device?.online;
  const isTold = away.status === 200 && succeeded(away) && online === false;
  record('E-04', '离线设备不报错', isTold, `status=${away.status} online=${online}`);

  const panel = await pageText(lab, 'audit.html');
  const audit = await ask('GET', '/audit?limit=1');
  const isUsable = panel.length > 0 && audit.status === 200 && succeeded(audit);
  record('E-05', '审计面板可用', isUsable, `html=${panel.length}B records=${audit.json?.data?.total ?? 0}`);

  // Three parts must agree: the control in the page, the loader in its script and the simulated
  // devices behind the gateway.
  const hasSwitch = real.ok && real.text.includes('id="source"') && script.includes('loadMock');
  const { status } = await ask('GET', '/sim/devices');
  record('E-06', '数据源可切换', hasSwitch && status === 200, `切换器=${hasSwitch} mock=${status}`);
}
