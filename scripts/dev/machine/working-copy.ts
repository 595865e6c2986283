/*
 * Checks Node.js, the working copy's folder, its git state, its path length and its service
 * settings. An old Node.js, a missing `version.json` or a low integrity label blocks; a long path
 * warns; the git state and the settings are only reported. Some hints are filled in whatever the
 * level, as the doctor hides them on `ok`.
 */
import { installPath, installRoot, isFile, runChild } from '#common';
import type { DoctorCheck } from './check.ts';
import { git } from './git.ts';

const OLDEST_NODE = 20;

export function checkRuntime(): DoctorCheck {
  const { node } = process.versions;
  // `parseInt` stops at the first dot, so 22.1.0 is compared as 22.
  const level = Number.parseInt(node, 10) >= OLDEST_NODE ? 'ok' : 'fail';
  return { level, name: 'Node.js', detail: `v${node}`, hint: `需要 ${OLDEST_NODE} 或更高版本，推荐 24` };
}

export function checkWorkingCopy(): DoctorCheck {
  return { level: isFile(installPath('version.json')) ? 'ok' : 'fail', name: '工作区', detail: installRoot() };
}

export function checkTree(): DoctorCheck {
  // Git prints nothing here on a detached head, and `git` also gives an empty text when the
  // command fails, so both show the same words.
  const branch = git('branch', '--show-current') || '(detached)';
  const head = git('log', '-1', '--date=short', '--format=%h %ad %s') || '?';
  // Splitting an empty answer gives one empty line; without the filter an unchanged tree would
  // count 1.
  const changes = git('status', '--porcelain').split('\n').filter(Boolean).length;
  const state = changes ? `${changes} 个未提交改动` : '干净';
  return { level: 'ok', name: 'Git 工作区', detail: `${branch} @ ${head}，${state}` };
}

/** A folder that Windows trusts little starts no desktop program. */
export async function checkIntegrity(): Promise<DoctorCheck> {
  const { stdout } = await runChild('icacls', [installRoot()]);
  const isLow = /Low Mandatory Level/i.test(stdout);
  return {
    level: isLow ? 'fail' : 'ok',
    name: '完整性标签',
    detail: isLow ? '工作区是 Low Mandatory Level' : '工作区不是 Low，桌面宿主可以启动',
    hint: '桌面宿主在 Low 下启动不了；用管理员身份运行 icacls "<工作区>" /setintegritylevel (OI)(CI)Medium /T /C',
  };
}

/** The longest path inside a packaged client, and what Windows takes at most. */
const [DEEPEST, MAX_PATH] = [174, 260];

export function checkPathLength(): DoctorCheck {
  const { length } = installRoot();
  // A root of 85 characters gives 259 and passes; one of 86 gives 260 and warns.
  const longest = length + DEEPEST;
  return {
    level: longest < MAX_PATH ? 'ok' : 'warn',
    name: '路径长度',
    detail: `工作区 ${length} 字符，按最深相对路径 ${DEEPEST} 估算约 ${longest} / ${MAX_PATH}`,
    hint: '打包会触发 MAX_PATH；改用更短的根目录或 robocopy',
  };
}

export function checkServices(): DoctorCheck {
  // With both files there, only the first is named.
  const found = ['config/services.json', 'config/services.local.json'].find((name) => isFile(installPath(name)));
  return { level: 'ok', name: '工程与服务配置', detail: found ?? '未配置（服务端联调前需在 设置 → 工程与服务 填写）' };
}
