/*
 * Starts the release service: reads the settings, refuses combinations that can't work, prepares
 * the data folder and then begins to listen. The order matters, for the folder is tidied only by
 * the process that holds the lock on the state file, and all of that is done before the first
 * request can arrive.
 */
import type { KeyObject } from 'node:crypto';
import fs from 'node:fs';
import { describeError, keepFileLock } from '#common';
import { runService } from '#server';
import { createReleaseService } from './service.ts';
import { readSettings, SERVICE, type Settings, VERSION } from './settings.ts';
import { loadPublicKey } from './sign.ts';
import { ensureRoot, finishRenames, incomingDir, stateFile } from './store.ts';

const settings = readSettings(process.env);
const { host, port, data, publicBase, adminToken, accounts, allowUnsigned, environmentId } = settings;
const trustKey = loadTrustKey(settings);
// readSettings falls back to the admin token for the session key, so this is reached only when
// both are missing.
if (accounts.size > 0 && !settings.sessionKey) {
  giveUp('配置了管理账号，但没有 RELEASE_SESSION_SECRET（也没有 RELEASE_ADMIN_TOKEN），无法签发会话');
}
// Not fatal: releases can still be looked up and downloaded without an administrator.
if (accounts.size === 0 && !adminToken) {
  console.warn('[release] 未设置 RELEASE_ADMIN_TOKEN —— 管理写操作一律 503（fail-closed）');
}
if (!trustKey && !allowUnsigned) {
  console.warn('[release] 未配置验签公钥且未开 RELEASE_ALLOW_UNSIGNED —— 上传将被拒绝');
}

for (const name of accounts.keys()) {
  if (name.includes('.')) console.warn(`[release] 账号「${name}」登录后无法保持会话：账号名里不能有「.」`);
}

await ensureRoot(data);
// Has to come before the two steps below. A second process without the lock would otherwise meddle
// with renames and delete uploads that the running service is still receiving.
if (!keepFileLock(stateFile(data))) giveUp(`已有另一个发布服务在使用 ${data}`);
await finishRenames(data);
fs.rmSync(incomingDir(data), { recursive: true, force: true }); // uploads that broke off with the last run

const onSignal = (signal: string) => console.log(`[release] 收到 ${signal}，关闭`);
const service = createReleaseService(settings, trustKey);
const running = await runService(service, { host, port, name: 'release', onSignal });

console.log(`[release] ${SERVICE} ${VERSION} 环境=${environmentId} 下载页 ${running.url}/release/`);
console.log(`[release] 发布台 ${running.url}/release/console/ 数据目录=${data}`);
if (publicBase) console.log(`[release] 公开下载走 302 → ${publicBase}`);

function loadTrustKey({ trustKey: file }: Settings): KeyObject | null {
  try {
    return file ? loadPublicKey(file) : null;
  } catch (error) {
    return giveUp(`无法读取 RELEASE_TRUST_PUB（${file}）：${describeError(error)}`);
  }
}

/**
 * Ends the process with code 1. The return type never lets callers go on as if the value in
 * question were present.
 */
function giveUp(reason: string): never {
  console.error(`[release] ${reason}`);
  process.exit(1);
}
