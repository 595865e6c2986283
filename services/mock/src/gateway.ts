import path from 'node:path';
import { describeError, keepFileLock } from '#common';
import { servicesConfig } from '#profile';
import { sweepPatchFiles } from '#runtime';
import { outliveFaults, type RouteTable } from '#server';
import { loopbackAllowed } from './auth.ts';
import { listCutOff } from './chat/cut-off.ts';
import { storeInterrupted } from './chat/turn/record.ts';
import { discoverRoutes } from './discovery.ts';
import { createGateway } from './dispatch.ts';
import { createServicesHealth } from './health.ts';
import { auditFile, getAuditLog } from './plane/audit-log.ts';
import { agentSessionsRoot } from './store/agent-files.ts';
import { type ChatStore, closeChatFolders, openChatStore } from './store/index.ts';
import * as variables from './variables.ts';

const YOUNG_TURN_MS = 30 * 60_000;

/** The local gateway: the one process of the client that holds its credentials, and the door to everything else. */
async function startGateway(): Promise<void> {
  const routes = await discoverRoutes(servicesConfig().data.base);
  const host = variables.host();
  const role = variables.role();
  const { servicesHealthCached } = createServicesHealth();
  const gateway = createGateway({ routes, role, servicesHealth: servicesHealthCached });
  sweepPatchFiles(); // a crash may have left some, with data keys in them
  await attempt('审计日志的运行锁不可用', claimAuditLog);
  await attempt('会话目录不能对本机其他账号关闭', closeChatFolders);
  const store = await initChatStore();
  const listening = await gateway.listen({ host, port: variables.port() }).catch((error) => {
    console.error(`[davudov-mock] ${describeError(error)}`);
    process.exit(1);
  });
  outliveFaults('davudov-mock');
  // The agent's tools, started from here, call back to where the gateway really listens.
  process.env.DAVUDOV_MOCK ||= `http://127.0.0.1:${listening.port}`;
  announce(host, listening.port, role, gateway.table);
  if (store) await takeOverSessions(store);
}

/** Two gateways over one audit log would each go on with the other's chain, and it would look forged. */
function claimAuditLog(): void {
  if (keepFileLock(auditFile())) getAuditLog().enterNoted();
  else console.warn(`[davudov-mock] 已有另一个网关在写 ${auditFile()}：审计记录会互相打断，请停掉其中一个`);
}

function announce(host: string, port: number, role: string, table: RouteTable): void {
  const lines = table.routes.map((route) => `  ${route.method.padEnd(4)} ${route.path}`);
  const state = `role=${role}  routes=${lines.length}  loopbackAuth=${loopbackAllowed()}`;
  console.log([`[davudov-mock] listening on http://${host}:${port}  ${state}`, ...lines].join('\n'));
}

/** Prepares the chat history. It is an enhancement: whatever fails here only warns, and the gateway starts. */
async function initChatStore(): Promise<ChatStore | null> {
  const store = await attempt('会话库不可用（本次不落库，其它功能不受影响）', openChatStore);
  if (!store) return null;
  await attempt('会话库信息读取失败', async () => {
    const info = await store.info();
    const fallen = info.degraded ? ` ※ SQLite 不可用已退化：${info.reason}` : '';
    log(`会话库：${info.backend} ${info.file}（${info.sessions} 会话 / ${info.messages} 消息）${fallen}`);
  });
  const isAlone = await attempt('会话库的运行锁不可用', () => keepFileLock(path.join(store.file, '..', 'gateway')));
  await settleCutOff(store, isAlone ?? false);
  // A turn cut off shortly before this start is too young to be told from another gateway's; half an hour later it isn't.
  const startedAt = Date.now();
  setTimeout(() => settleCutOff(store, false, { now: startedAt, olderThanMs: 1 }), YOUNG_TURN_MS).unref();
  return store;
}

/** Thousands of old sessions take seconds, so nobody waits for them: until then the list finds them in their files. */
async function takeOverSessions(store: ChatStore): Promise<void> {
  await attempt('旧 DSH 会话迁移失败（不影响启动）', async () => {
    const done = await store.importDshSessions({ dir: agentSessionsRoot() });
    const result = `处理 ${done.imported} 个（新增 ${done.newMessages} 条消息），跳过 ${done.skipped} 个已导入`;
    if (done.scanned > 0) log(`旧 DSH 会话迁移：扫描 ${done.scanned} 个，${result}`);
  });
}

/** Marks the turns that went down with a gateway, and lets the user find each of their questions. */
async function settleCutOff(store: ChatStore, alone: boolean, age?: { now: number; olderThanMs: number }) {
  await attempt('会话库 reapStale 失败', async () => {
    const { reaped } = await store.reapStale(age);
    if (reaped > 0) log(`会话库：${reaped} 条上次运行被中断的消息已标为 failed`);
  });
  await attempt('被中断的新会话没有列出', () => listCutOff(store, { dir: agentSessionsRoot(), alone }));
}

async function attempt<T>(warning: string, action: () => T | Promise<T>): Promise<T | null> {
  try {
    return await action();
  } catch (error) {
    console.warn(`[davudov-mock] ${warning}：${describeError(error)}`);
    return null;
  }
}

function log(text: string): void {
  console.log(`[davudov-mock] ${text}`);
}

let leaving: Promise<unknown> | undefined;

/**
 * Keeps what the running turns have said. Leaving through `exit` then lets every feature end what it started. A terminal
 * and whoever started the gateway both tell it to end, and the second call must not cut off the first.
 */
async function leave(): Promise<void> {
  leaving ??= attempt('进行中的对话没有存下来', storeInterrupted);
  await leaving;
  process.exit(0);
}

// A broken pipe means that whoever started the gateway is gone; a full disk only costs its log.
for (const stream of [process.stdout, process.stderr]) {
  stream.on('error', (error: NodeJS.ErrnoException) => {
    if (error.code === 'EPIPE') void leave();
  });
}

// `disconnect`: whoever started the gateway asks it to end, or was killed and can't ask any more.
for (const event of ['SIGINT', 'SIGTERM', 'SIGHUP', 'disconnect']) process.on(event, leave);

await startGateway();
