// Runs the web client's back end with the variables of a file, for a model that only this machine reaches.
// WEB_ENV_FILE=<file> node scripts/run.mjs scripts/web-local.ts
import { spawn } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import { codeRoot, installPath, replaceFile } from '#common';
import { buildPages } from './build-pages.ts';

const EXAMPLE = `# 复制为 web-local.env 再填；不要提交
WEB_LLM_BASE=
WEB_LLM_KEY=
WEB_LLM_MODEL=
DATA_BASE=
DATA_APIKEY=
`;

/** `NAME=value` on a line of its own; the value is taken as it stands. */
export function readVariables(text: string): Record<string, string> {
  const lines = text.split('\n').map((line) => line.trim());
  const named = lines.filter((line) => !line.startsWith('#') && line.indexOf('=') > 0);
  return Object.fromEntries(named.map((line) => [line.slice(0, line.indexOf('=')), line.slice(line.indexOf('=') + 1)]));
}

async function startWebClient(): Promise<void> {
  const file = path.resolve(process.env.WEB_ENV_FILE || installPath('var', 'web-local.env'));
  if (!fs.existsSync(file)) {
    const example = installPath('var', 'web-local.env.example');
    if (!fs.existsSync(example)) replaceFile(example, EXAMPLE);
    console.error(`找不到 ${file}；先复制 var/web-local.env.example 并填 WEB_LLM_* 与 DATA_APIKEY`);
    process.exit(2);
  }
  const env: NodeJS.ProcessEnv = { ...process.env, ...readVariables(fs.readFileSync(file, 'utf8')) };
  await buildPages();
  console.log(`[web-local] 启动 http://${env.WEB_HOST || '127.0.0.1'}:${env.WEB_PORT || 18300}`);
  console.log(`[web-local] 模型 ${env.WEB_LLM_MODEL || '(未配置)'} @ ${env.WEB_LLM_BASE || '-'}`);
  const script = path.join(codeRoot, 'services/web/src/server.ts');
  const child = spawn(process.execPath, [script], { cwd: codeRoot, env, stdio: 'inherit' });
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => child.kill(signal));
  child.on('exit', (code) => process.exit(code ?? 0));
}

if (import.meta.main) await startWebClient();
