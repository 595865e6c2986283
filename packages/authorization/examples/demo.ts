// Prints how fixed example calls are decided: node scripts/run.mjs packages/authorization/examples/demo.ts
import { type ApprovalGateOptions, CalendarRegistry, createDecider, GrantStore } from '#authorization';
import type { AuthorizationRequest, Decision } from '#contracts/decisions';

/**
 * Each scenario is decided on its own and becomes one row of a printed table, followed by a count
 * of allowed and denied calls. `decide` builds new calendars, a new store and a new decider from
 * the scenario, so quotas used up in one cannot affect the next. A scenario states only what
 * differs from a plain allowed read; `decide` fills in the rest. Decisions keep the order of
 * `SCENARIOS`, and the table finds the name and time of each by its index.
 */
interface Scenario {
  name: string;
  /**
   * Written without an offset; it serves both as the clock of the decider and as the text in the
   * time column.
   */
  at: string;
  /** What the grant has beyond the plain one. */
  grant?: Record<string, unknown>;
  request?: AuthorizationRequest;
  approval?: ApprovalGateOptions;
  /**
   * The call is made by 'app-ops' regardless, so another name here leaves the caller unregistered.
   */
  registeredApp?: string;
  /** How often the call is made; the last decision is shown. */
  calls?: number;
}

const READ = 'iot.device.get_properties';
const WRITE = 'iot.device.set_properties';
/**
 * The calendar id has to be the one that `decide` registers.
 */
const window = (from: string, to: string, rule = 'every_day') => ({ from, to, rule, calendarId: 'rail-cn' });
const night = { timeWindow: window('00:00', '04:00') };
/**
 * The start is later than the end, so the window runs over midnight: 22:00 lies inside, 05:00
 * outside.
 */
const acrossMidnight = { timeWindow: window('22:00', '04:00') };
/**
 * 02:00 is within these hours on both dates tried, so the calendar alone decides: 2026-10-02 is
 * listed as a holiday, 2026-11-23 is not.
 */
const onHolidays = { timeWindow: window('00:00', '06:00', 'holiday') };
const writeWithTwoApprovals: Pick<Scenario, 'grant' | 'approval'> = {
  grant: { grantId: 'g-write', capabilityId: WRITE, access: 'write', requireApproval: true },
  approval: {
    policies: [
      { policyId: 'p-write', appliesTo: { access: ['write'] }, requiredRole: 'duty_manager', minApprovals: 2 },
    ],
    roleAssignments: { duty_manager: ['u1', 'u2', 'u3'] },
  },
};
const write: AuthorizationRequest = { capabilityId: WRITE, access: 'write' };

const SCENARIOS: Scenario[] = [
  { name: '1 常规允许（只读、无限制）', at: '2026-11-23T22:30:00' },
  { name: '2 无授权（能力未授予）', at: '2026-11-23T22:30:00', request: { capabilityId: WRITE } },
  {
    name: '3 设备不在白名单',
    at: '2026-11-23T22:30:00',
    grant: { scope: { deviceIds: ['dev-1', 'dev-2'] } },
    request: { deviceId: 'dev-9' },
  },
  { name: '4 00:00–04:00 窗口内（02:00）', at: '2026-11-23T02:00:00', grant: night },
  { name: '5 00:00–04:00 窗口外（12:00）', at: '2026-11-23T12:00:00', grant: night },
  { name: '6 跨零点窗口 22:00→04:00 的 22:00', at: '2026-11-23T22:00:00', grant: acrossMidnight },
  { name: '7 跨零点窗口 22:00→04:00 的 05:00', at: '2026-11-23T05:00:00', grant: acrossMidnight },
  { name: '8 节假日规则：平日 02:00（周一）', at: '2026-11-23T02:00:00', grant: onHolidays },
  { name: '9 节假日规则：节假日 02:00（10-02）', at: '2026-10-02T02:00:00', grant: onHolidays },
  {
    name: '10 次数配额耗尽（上限 2 次，第 3 次）',
    at: '2026-11-23T22:30:00',
    grant: { maxInvocations: 2 },
    calls: 3,
  },
  { name: '11 授权已过期', at: '2026-11-23T22:30:00', grant: { expiresAt: '2026-11-01T00:00:00+08:00' } },
  { name: '12 写操作需双人复核（未审批）', at: '2026-11-23T23:00:00', ...writeWithTwoApprovals, request: write },
  {
    name: '13 写操作需双人复核（已获 2 人复核）',
    at: '2026-11-23T23:00:00',
    ...writeWithTwoApprovals,
    request: { ...write, approvers: ['u1', 'u2'] },
  },
  { name: '14 应用未在登记表（未通过审批）', at: '2026-11-23T22:30:00', registeredApp: 'app-other' },
];

/** Decides a scenario in a world of its own. */
function decide({ at, grant, request, approval, registeredApp = 'app-ops', calls = 1 }: Scenario): Decision {
  const calendars = new CalendarRegistry([
    { id: 'rail-cn', holidays: ['2026-10-01', '2026-10-02', '2026-10-03'], specialWorkdays: ['2026-10-10'] },
  ]);
  const store = new GrantStore({ calendars, apps: [{ appId: registeredApp, status: 'approved' }] });
  // The scenario's members come last and replace the plain ones; 'g-write' thus stands instead of
  // 'g-base', not beside it.
  store.put({ grantId: 'g-base', appId: 'app-ops', capabilityId: READ, grantedBy: 'admin', ...grant });
  const decider = createDecider({ store, calendars, apps: store.apps, clock: at, approval });
  const call = () => decider.decide({ appId: 'app-ops', capabilityId: READ, ...request });
  // Counting starts at 1 because the last call is made by the return. With `calls` 3 and a quota
  // of 2, the two calls here use it up and the third is refused.
  for (let made = 1; made < calls; made++) call();
  return call();
}

function printTable(rows: string[][]): void {
  const widths = rows[0]!.map((_, column) => Math.max(...rows.map((row) => widthOf(row[column]!))));
  // `padEnd` would count characters rather than columns and leave rows with Chinese text out of
  // line.
  const line = (row: string[]) => row.map((cell, column) => cell + ' '.repeat(widths[column]! - widthOf(cell)));
  const [head, ...body] = rows.map((row) => `| ${line(row).join(' | ')} |`);
  // The 2 covers the spaces on both sides of a cell.
  const rule = `|${widths.map((width) => '-'.repeat(width + 2)).join('|')}|`;
  console.log([head, rule, ...body].join('\n'));
}

/** Columns on a terminal, where a Chinese character takes two. */
function widthOf(text: string): number {
  // Wide characters are counted once by `length` and once more by the match: '允许' gives 2 + 2 = 4.
  // Without a match the result is null, hence the 0.
  return text.length + (text.match(/[\u3000-\u9fff\uff00-\uff60]/g)?.length ?? 0);
}

const decisions = SCENARIOS.map(decide);
const allowed = decisions.filter((decision) => decision.allow).length;
printTable([
  ['场景', '当前时间', '结论', '拒绝原因', '命中授权', '说明'],
  ...decisions.map(({ allow, reason, matchedGrantId, message }, index) => {
    const { name, at } = SCENARIOS[index]!;
    return [name, at, allow ? '允许' : '拒绝', reason ?? '—', matchedGrantId ?? '—', message];
  }),
]);
// The leading line break matters to the test of this demonstration, which splits the output at the
// blank line.
console.log(`\n共 ${decisions.length} 个场景：允许 ${allowed} 个，拒绝 ${decisions.length - allowed} 个。`);
console.log('说明：所有「拒绝」都带拒绝原因，可直接对应审计日志字段 DenyReason。');
