/*
 * Turns three lookups into doctor results: the DSH entry file, the runtime executable and the
 * model key. None of them can block, since what isn't found gives `warn` and not `fail`. The two
 * runtime checks show the first file that the resolvers in `runtimes.ts` come upon, while the key
 * check walks a list of places of its own.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { installPath, isRecord, readJson, textOf } from '#common';
import { DEV } from '../print.ts';
import type { DoctorCheck } from './check.ts';
import { installedClient, type RuntimeSource, resolveDsh, resolveRuntimeNode } from './runtimes.ts';

const shown = ({ label, file }: RuntimeSource) => `${label} → ${file}`;

export function checkDsh(): DoctorCheck {
  const found = resolveDsh();
  const sources = `来源：${installedClient('dsh')} 或 DSH 安装目录`;
  return {
    level: found ? 'ok' : 'warn',
    name: 'DSH 运行时',
    detail: found ? shown(found) : '没有找到可用的入口文件',
    hint: `对话由项目自带的 apps/agent 处理；要用 DSH 或打包，运行 ${DEV} prepare（${sources}）`,
  };
}

export function checkExecutable(): DoctorCheck {
  const found = resolveRuntimeNode();
  return {
    level: found ? 'ok' : 'warn',
    name: '随包 runtime',
    detail: found ? shown(found) : '没有找到可执行文件',
    hint: `打包和随包运行时自检会缺它；运行 ${DEV} prepare`,
  };
}

/** Says where a key is, and never what it is. */
export function checkModelKey(): DoctorCheck {
  // The lookups are functions, so `find` stops at the first that gives a text and leaves the later
  // files unread. Only the name of the place is kept; with no hit, `['']` makes `source` empty.
  const [source] = Object.entries({
    '环境变量 DEEPSEEK_API_KEY': () => process.env.DEEPSEEK_API_KEY?.trim(),
    '仓库 config/model.json': () => keyIn(installPath('config', 'model.json')),
    '已安装客户端 config/model.json': () => keyIn(installedClient('config', 'model.json')),
    '~/.dsh/secrets/deepseek.key': () => textIn(path.join(os.homedir(), '.dsh', 'secrets', 'deepseek.key')),
  }).find(([, key]) => key()) ?? [''];
  return {
    level: source ? 'ok' : 'warn',
    name: '模型密钥',
    detail: source ? `已配置（${source}）` : '没有可用 API Key',
    hint: '对话联调前在 config/model.json 填 apiKey，或设置 DEEPSEEK_API_KEY；不要提交到仓库',
  };
}

/** A value that begins with `<` only says what belongs there. */
function keyIn(file: string): string {
  // Trimmed first, so that a placeholder is known by its `<` even with blanks before it.
  const key = textOf(readJson(file, {}, isRecord).apiKey).trim();
  return key.startsWith('<') ? '' : key;
}

function textIn(file: string): string {
  try {
    return fs.readFileSync(file, 'utf8').trim();
  } catch {
    // An unreadable key file counts as no key and doesn't end the doctor.
    return '';
  }
}
