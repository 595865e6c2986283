/*
 * Turns a finished acceptance report into Markdown text, without reading files or counting
 * anything itself. The document is one flat list of lines: tables and optional lines are spread
 * into it, and a single join at the end puts in the line breaks. The counts arrive as maps, whose
 * order of insertion decides the order of the outcomes and settles ties in the sorted tables.
 */
import type { AcceptanceReport } from '#contracts/diagnostics';

/** The report as a document to hand over. With a data service, that one answers the calls and keeps their audit. */
export function acceptanceMarkdown(report: AcceptanceReport, hasDataService: boolean): string {
  const { window, capability, usage, apps, users } = report;
  const members = users.map(({ username, role }) => [username, role]);
  // The empty strings are the blank lines that set tables and lists apart from the text before
  // them. An optional part spreads an empty array when it does not apply, so it leaves no stray
  // line behind.
  return [
    '# Tarnello 验收报告',
    '',
    `- 生成时间：${localTime(report.generatedAt)}`,
    `- 统计窗口：近 ${window.days} 天（自 ${localTime(window.since)}）`,
    `- 软件版本：v${report.version}`,
    `- 工作区：\`${report.workspace}\``,
    `- 使用模式：${report.mode === 'key' ? '免登录（Key 模式）' : '本机账号'}`,
    '',
    `## 一、能力调用（${window.days} 天）`,
    '',
    `- 调用总数：**${capability.total}**`,
    `- 成功：${capability.success}（成功率 ${capability.rate}%）`,
    ...[...capability.byOutcome].map(([outcome, calls]) => `- ${outcome}：${calls}`),
    ...(hasDataService ? ['- 已接入数据资产服务：设备数据的调用由它统计，以上只含本机的记录'] : []),
    '',
    ...table(['能力', '调用次数'], mostFirst(capability.byCapability)),
    '',
    ...table(['操作者', '调用次数'], mostFirst(capability.byActor)),
    '',
    '## 二、会话与用量',
    '',
    `- 对话请求数：${usage.requests}（失败 ${usage.failures}）`,
    '',
    `## 三、应用交付物（${apps.length} 个）`,
    '',
    ...(apps.length ? appTable(apps) : ['（暂无应用）']),
    '',
    '## 四、成员与角色',
    '',
    ...(members.length ? table(['用户名', '角色'], members) : ['（免登录模式，无本机账号）']),
    '',
    '---',
    '',
    '> 本报告由Tarnello 自动生成，数据来自本机会话文件、审计日志与工作区应用清单，未上传任何数据。',
  ].join('\n');
}

function appTable(apps: AcceptanceReport['apps']): string[] {
  const listed = (texts: string[]) => texts.join('、') || '—';
  return table(
    ['应用', '类型', '标题', '用到的能力', '绑定设备'],
    apps.map((app) => [app.name, app.type, app.title, listed(app.capabilities), listed(app.devices)]),
  );
}

function table(head: string[], rows: (string | number)[][]): string[] {
  // The second line is the separator that makes this a Markdown table; for two columns it reads
  // |---|---|. Without rows the head still stands.
  return [
    `| ${head.join(' | ')} |`,
    `|${'---|'.repeat(head.length)}`,
    ...rows.map((cells) => `| ${cells.join(' | ')} |`),
  ];
}

/**
 * The sort is stable, so equal counts keep the order in which they were first counted: zhang 2,
 * 1001 2, 7 1 stays as it is.
 */
function mostFirst(calls: Map<string, number>): [string, number][] {
  return [...calls].sort(([, a], [, b]) => b - a);
}

function localTime(at: string): string {
  // Uses the time zone of the running process; h23 writes the hour after midnight as 00.
  return new Date(at).toLocaleString('zh-CN', { hourCycle: 'h23' });
}
