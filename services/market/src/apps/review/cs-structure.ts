/*
 * Looks at the file names in a stored package to see whether it holds a back-end script and enough
 * pages. Raw deliverables and packages without HTML pass, a package that can't be read fails, and
 * without a path the answer stays open as null. Names and declared entry are both brought to
 * forward slashes, so that they can be compared exactly.
 */
import { openZipFile } from '#artifact';
import { asRecord, describeError, textOf } from '#common';
import { ARTIFACT_ERROR_CODES } from '#contracts/manifest';
import type { GateCheck, VersionMeta } from '#contracts/market-apps';

const FEWEST_PAGES = 2;

/** Whether a client-server app of pages brings the back end that environments run. `file` is its stored package. */
export async function structureCheck(meta: VersionMeta, file: string): Promise<GateCheck> {
  const check = (ok: boolean | null, detail: string): GateCheck => {
    return { id: 'cs_structure', name: 'CS 结构（后端入口 + 多页）', ok, detail };
  };
  if (!file) return check(null, '本次没有制品路径（只做静态判断），跳过结构检查');
  if (meta.artifactFormat === 'raw') return check(true, `原生交付物（${meta.artifactExt || 'raw'}），结构关不适用`);
  let names: string[];
  try {
    names = await filesIn(file);
  } catch (error) {
    return check(false, `制品读不出来，无法确认 CS 结构：${describeError(error)}`);
  }
  const pages = names.filter((name) => /\.html?$/i.test(name));
  if (pages.length === 0) return check(true, `原生交付物（${names.length} 个文件，无 HTML 页面），结构关不适用`);
  const entry = backendEntry(meta.manifest ?? {});
  // Both problems are collected before answering, so one run reports a bad entry and too few pages
  // together.
  const problems = [entryProblem(entry, names)].filter((problem) => problem !== null);
  if (pages.length < FEWEST_PAGES) problems.push(`页面只有 ${pages.length} 个，需要 ≥2 个且能互跳`);
  if (problems.length === 0)
    return check(true, `后端入口 ${entry}；页面 ${pages.length} 个（${pages.slice(0, 4).join('、')}）`);
  const advice =
    '只产出 index.html 的包不算 CS 应用——必须有 backend.entry 指向包内 .mjs/.js 并实现 GET /health' +
    `（部署期同样会报 ${ARTIFACT_ERROR_CODES.CS_BACKEND_MISSING}）。可跑骨架见 templates/apps/cs-station-panel/`;
  return check(false, `CS 应用结构不完整：${problems.join('；')}。${advice}`);
}

async function filesIn(file: string): Promise<string[]> {
  const zip = await openZipFile(file);
  // Closed right away, since only the names are used and no file's contents.
  await zip.close();
  // Backslashes are replaced first, so a folder is recognised by its closing slash in either
  // spelling and isn't counted as a file.
  return zip.names.map((name) => name.replaceAll('\\', '/')).filter((name) => name && !name.endsWith('/'));
}

function backendEntry({ backend, entry }: Record<string, unknown>): string {
  // `/back\a.mjs` becomes `back/a.mjs`. Leading slashes go last, which also takes care of a
  // leading backslash.
  return (textOf(asRecord(backend).entry) || textOf(entry)).replaceAll('\\', '/').replace(/^\/+/, '');
}

function entryProblem(entry: string, names: string[]): string | null {
  if (!entry) return '没声明 backend.entry';
  if (!/\.m?js$/i.test(entry)) return `backend.entry 不是可执行脚本（${entry}）`;
  // The match is case-sensitive, though the extension test above isn't: `A.mjs` doesn't find
  // `a.mjs`.
  return names.includes(entry) ? null : `包内找不到 backend.entry 指向的文件（${entry}）`;
}
