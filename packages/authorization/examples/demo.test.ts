/*
 * Runs the demonstration as a child process and compares the decisions it prints, row by row, with
 * fixed expectations.
 */
import assert from 'node:assert/strict';
import path from 'node:path';
import { test } from 'node:test';
import { runChild } from '#common';

test('the demonstration shows each kind of decision', async () => {
  const { code, stdout } = await runChild(process.execPath, [path.join(import.meta.dirname, 'demo.ts')]);
  assert.equal(code, 0);
  // The summary is printed with a leading line break, which makes the blank line that parts it
  // from the table.
  const [table, summary] = stdout.split('\n\n');
  const rows = table!.split('\n').slice(2);
  // A row starts with a bar, so cell 0 is empty; 1 and 2 are name and time, and 3 to 6 are
  // verdict, reason, grant and message. A bar inside a message would shift this.
  const columns = rows.map((row) =>
    row
      .split('|')
      .map((cell) => cell.trim())
      .slice(3, 7),
  );
  const outside = (clock: string, hours: string) =>
    `不在授权时间窗内：当前上海时间 2026-11-23 ${clock}（周一）不在窗口 ${hours} 内`;
  assert.deepEqual(columns, [
    ['允许', '—', 'g-base', '授权通过'],
    ['拒绝', 'capability_denied', '—', "应用 'app-ops' 未被授予能力 'iot.device.set_properties'"],
    ['拒绝', 'device_not_allowed', '—', "设备 'dev-9' 不在该授权的设备白名单内"],
    ['允许', '—', 'g-base', '授权通过'],
    ['拒绝', 'outside_time_window', '—', outside('12:00', '00:00→04:00')],
    ['允许', '—', 'g-base', '授权通过'],
    ['拒绝', 'outside_time_window', '—', outside('05:00', '22:00→04:00')],
    ['拒绝', 'outside_time_window', '—', "不在授权时间窗内：归属日 2026-11-23（周一/workday）不满足 rule='holiday'"],
    ['允许', '—', 'g-base', '授权通过'],
    ['拒绝', 'quota_exceeded', '—', '次数配额已耗尽：累计 2/2 已用尽'],
    ['拒绝', 'capability_denied', '—', "能力 'iot.device.get_properties' 的授权均不可用：g-base=expired"],
    ['拒绝', 'approval_required', 'g-write', '需审批：待复核：已获 0/2 人（角色 duty_manager）'],
    ['允许', '—', 'g-write', '授权通过（审批已满足：复核人数满足（2/2，角色 duty_manager））'],
    ['拒绝', 'unauthorized_app', '—', "应用 'app-ops' 未在应用登记表中登记或未通过审批（AppRegistry）"],
  ]);
  assert.match(summary!, /^共 14 个场景：允许 5 个，拒绝 9 个。\n/);
});
