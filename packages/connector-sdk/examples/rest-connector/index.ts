// A connector that runs on its own: it registers what it covers, reports at intervals, and tells its health at the end.
// It needs nothing but Node, so that it can be copied as it is.
import fs from 'node:fs';
import path from 'node:path';

interface Reply {
  status: number;
  /** What the service says about it, for people. */
  message: string;
  // biome-ignore lint/suspicious/noExplicitAny: each caller reads what its route gives
  data: any;
}

const REQUEST_MS = 8000;
const USUAL_INTERVAL_SEC = 15;
const LONGEST_INTERVAL_MS = 2 ** 31 - 1;

const { env } = process;

try {
  process.exitCode = await run();
} catch (error) {
  console.error(`[connector] 异常退出：${wordsOf(error)}`);
  process.exitCode = 3;
}

async function run(): Promise<number> {
  const manifest = JSON.parse(fs.readFileSync(path.join(import.meta.dirname, 'manifest.json'), 'utf8'));
  const base = (env.DAVUDOV_MOCK || 'http://127.0.0.1:18080').replace(/\/+$/, '');
  const id = env.CONNECTOR_ID || manifest.connectorId;
  console.log(`[connector] ${manifest.connectorId}@${manifest.version} → ${base}`);
  if (!(await register(base, { ...manifest, connectorId: id }))) return 2;
  const { dataDomains, devices, health } = manifest;
  let seq = 0;
  const report = () => sendReport(base, id, { dataDomains, devices, health }, ++seq);
  await report();
  if (env.RUN_ONCE !== '1') {
    await reportUntilStopped(report, intervalOf(health));
    await tellHealth(base, id).catch(() => {}); // the service may have stopped first
  } else await tellHealth(base, id);
  return 0;
}

async function register(base: string, manifest: Record<string, unknown>): Promise<boolean> {
  const { status, message } = await ask(`${base}/connectors/register`, manifest);
  const domains = (manifest.dataDomains as unknown[]).length;
  if (status === 201) {
    console.log(`[connector] 已注册 ${manifest.connectorId}（${manifest.system}，${domains} 个数据域）`);
  } else if (status === 409) console.error(`[connector] 注册冲突：${message}`);
  else console.error(`[connector] 注册失败 HTTP ${status}：${message}`);
  return status === 201;
}

/** Every report also says that this connector is alive. A real one would send its readings as the sample. */
async function sendReport(base: string, id: string, covered: object, seq: number): Promise<void> {
  const sample = { seq, at: new Date().toISOString() };
  const { status, message, data } = await ask(addressOf(base, id, 'report'), { ...covered, sample });
  if (status === 200) console.log(`[connector] 上报 #${seq} ok（lastSeenAt ${data?.lastSeenAt ?? '—'}）`);
  else console.error(`[connector] 上报失败 HTTP ${status}：${message}`);
}

async function tellHealth(base: string, id: string): Promise<void> {
  const { data } = await ask(addressOf(base, id, 'health'));
  const { status = 'unknown', ageSec, limitSec } = data ?? {};
  console.log(`[connector] 健康 ${status}（age=${ageSec ?? '—'}s / 阈值 ${limitSec ?? '—'}s）`);
}

function reportUntilStopped(report: () => Promise<void>, intervalMs: number): Promise<void> {
  let underWay = false;
  const timer = setInterval(async () => {
    if (underWay) return;
    underWay = true;
    await report().catch((error) => console.error(`[connector] 上报失败：${wordsOf(error)}`));
    underWay = false;
  }, intervalMs);
  console.log(`[connector] 每 ${Math.round(intervalMs / 1000)}s 上报一次（Ctrl+C 退出）`);
  return new Promise((resolve) => {
    for (const signal of ['SIGINT', 'SIGTERM']) {
      process.once(signal, () => {
        clearInterval(timer);
        resolve();
      });
    }
  });
}

function intervalOf(health: { intervalSec?: number } | undefined): number {
  const given = Number(env.INTERVAL_MS);
  const usual = (health?.intervalSec || USUAL_INTERVAL_SEC) * 1000;
  return Math.min(given > 0 ? given : usual, LONGEST_INTERVAL_MS);
}

function addressOf(base: string, id: string, part: string): string {
  return `${base}/connectors/${encodeURIComponent(id)}/${part}`;
}

async function ask(url: string, body?: unknown): Promise<Reply> {
  const reply = await fetch(url, {
    method: body === undefined ? 'GET' : 'POST',
    headers: {
      'content-type': 'application/json',
      ...(env.DAVUDOV_TOKEN ? { authorization: `AppToken ${env.DAVUDOV_TOKEN}` } : {}),
      ...(env.CONNECTOR_TOKEN ? { 'x-connector-token': env.CONNECTOR_TOKEN } : {}),
    },
    body: body === undefined ? undefined : JSON.stringify(body),
    signal: AbortSignal.timeout(REQUEST_MS),
  });
  const text = await reply.text();
  try {
    const { message, data } = JSON.parse(text);
    return { status: reply.status, message: message ?? text, data };
  } catch {
    return { status: reply.status, message: text, data: undefined };
  }
}

/** The platform says why a request failed in the cause. */
function wordsOf(error: unknown): string {
  const fault = error as Error & { cause?: Error };
  return fault.cause?.message || fault.message;
}
