/*
 * Lays out a finished comparison as one string and leaves the printing to the caller. `reportText`
 * strings together the header and the sections, which are lists of lines. The sections for added,
 * dead and unmapped entries appear even when empty, with a line that says so; those for skipped
 * paths and other prefixes vanish when they have nothing to show.
 */
import { formatDuration, maskAuthorization, padDisplay, renderTable } from '../../text.ts';
import type { ProbeReport } from './compare.ts';
import type { ProbeResult } from './knock.ts';
import type { Target } from './target.ts';

const WIDTH = 72;
const THICK = '═'.repeat(WIDTH);
const THIN = '─'.repeat(WIDTH);

/** The report as a person reads it. */
export function reportText(
  report: ProbeReport,
  target: Target,
  results: ProbeResult[],
  includeWrites: boolean,
): string {
  const { added, dead, unmappedCapabilities: unmapped, skipped } = report;
  // The same two lists decide the exit code under `--strict`. Added interfaces leave the verdict
  // at 一致, however many there are.
  const isConsistent = dead.length === 0 && unmapped.length === 0;
  const lines = [
    THICK,
    'davudov-probe · 接口探测与差异报告',
    THICK,
    ...headerLines(report, target),
    '',
    ...addedSection(report),
    ...deadSection(report),
    ...unmappedSection(report),
    ...skippedSection(report),
    ...otherSection(results),
    THIN,
    `结论：${isConsistent ? '一致' : '需要处理'}\u3000新增 ${added.length} / 失效 ${dead.length} / 未映射 ${unmapped.length}`,
  ];
  // The hint is given only if writes were left out and some path was really skipped.
  if (!includeWrites && skipped.length > 0) lines.push('提示：写端点未探测，其对应路由若存在也不参与“失效”判断。');
  return [...lines, THIN].join('\n');
}

function headerLines({ probe, base, origin }: ProbeReport, { headers, matched, prefixAdded }: Target): string[] {
  const { total, present, absent, unreachable, skipped, elapsedMs, openapi } = probe;
  const counts = `活着 ${present} / 不存在 ${absent} / 不可达 ${unreachable} / 跳过 ${skipped}`;
  // With no matched endpoint this is an empty string, which the `||` below replaces with a note.
  const endpoints = matched.map(({ id, kind }) => `${id}(${kind})`).join('、');
  return [
    ['目标 base', base + (prefixAdded ? '   （自动补前缀，可用 --prefix 覆盖）' : '')],
    ['origin', origin],
    ['鉴权', maskAuthorization(headers.authorization)],
    ['注册端点', endpoints || '未匹配到已注册端点（按全量路由比对）'],
    ['探测结果', `${total} 条路径：${counts}（耗时 ${formatDuration(elapsedMs)}）`],
    ['openapi 文档', openapi ?? '未发现（不影响结论）'],
  ].map(([label, value]) => padDisplay(label, 13) + value);
}

/** A list with what to do about it, or the good news that it is empty. */
function section(title: string, headers: string[], rows: unknown[][], advice: string, none = ''): string[] {
  // Rows bring the table and the advice, no rows bring `none`. The filter drops an empty text, so
  // it leaves no gap inside the section, while the closing blank line is added after the filter
  // and stays. Two skipped paths, with no advice, thus give the title, the table and one blank
  // line.
  const body = rows.length > 0 ? [renderTable(headers, rows), advice] : [none];
  return [`${title}：${rows.length} 条`, ...body.filter(Boolean), ''];
}

/**
 * A status of 0 means that only the service's own description names the path, so `spec` is shown
 * in its place.
 */
function addedSection({ added }: ProbeReport): string[] {
  return section(
    '① 新增接口（base 上有、routes.json 未映射）',
    ['方法', '路径', '探到状态', '来源'],
    added.map(({ method, path, status, source }) => [method, path, status || 'spec', source]),
    '  → 处理：在 routes.json 的 capabilities 里声明能力，再在 routes 里加一行映射（不发版）。',
    '  （无）—— 当前 base 上探测到的业务接口都已映射。',
  );
}

/**
 * The table gives the reason alone; the error text of an unreachable path is found in the JSON
 * output.
 */
function deadSection({ dead }: ProbeReport): string[] {
  return section(
    '② 已失效接口（routes.json 映射了、base 上探测不到）',
    ['方法', '路径', '能力', '探测结论'],
    dead.map(({ method, path, capabilityId, reason }) => [method, path, capabilityId, reason]),
    '  → 处理：核对 base 是否变了（改 routes.json 的 endpoint.base 或环境变量），或路径已改（改 route.path）。',
    '  （无）—— routes.json 映射的接口在该 base 上都还能探到。',
  );
}

/**
 * These rows come from the connector and not from the probes, so they are the same whatever the
 * base answers.
 */
function unmappedSection({ unmappedCapabilities }: ProbeReport): string[] {
  return section(
    '③ 未映射能力（声明了能力、没有路由，调用会返回 unknown_capability）',
    ['能力', '中文名', '访问'],
    unmappedCapabilities.map(({ id, title, access }) => [id, title, access]),
    '  → 处理：确认接口路径后，在 routes 里补一行；能力元数据可以先于接口存在（模型因此“看得见、调不动”）。',
    '  （无）—— 所有声明的能力都有路由。',
  );
}

function skippedSection({ skipped }: ProbeReport): string[] {
  // An empty list adds no lines at all when it is spread into the report, where `section` would
  // still print a title with 0.
  if (skipped.length === 0) return [];
  const rows = skipped.map(({ method, path, note }) => [method, path, note || '写端点']);
  return section('④ 未探测（写端点，默认跳过；加 --include-writes 才探）', ['方法', '路径', '说明'], rows, '');
}

/**
 * Works from the raw results, because `otherPrefixes` in the report does not carry the note shown
 * here.
 */
function otherSection(results: ProbeResult[]): string[] {
  const others = results.filter(({ state, prefix }) => state === 'present' && prefix === 'origin');
  if (others.length === 0) return [];
  return section(
    '⑤ 同一 host 上的其它前缀（origin 级探针，不参与 diff）',
    ['方法', '路径', '状态', '说明'],
    others.map(({ method, path, status, note }) => [method, path, status, note]),
    '  → 它们不在本 base 的路径空间里（如 /health、/meta/v2），要接就单独注册端点 + 一条路由。',
  );
}
