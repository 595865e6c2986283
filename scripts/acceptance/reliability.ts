/*
 * Measures one read, then sends a burst, then sees what a gateway without an engine says, and ends
 * with a paced long run. The steps share one clock, started at the top, and one read of the same
 * device. The gateway without an engine is started for this alone and stopped again before the
 * long run begins.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { cutPoints, type FetchResult, fetchJson } from '#common';
import { succeeded } from '../lib/ask.ts';
import { startOwnGateway } from '../lib/own-gateway.ts';
import { DEVICE, type Lab, READ } from './lab.ts';

const ANSWER_MS = 15_000;
const OWN_GATEWAY_MS = 10_000;
const AT_ONCE = 20;
const USUAL_PORT = 18099;
/** Nothing listens there. */
const NO_ENGINE = 'http://127.0.0.1:9';

export async function checkReliability({ invoke, options, record }: Lab): Promise<void> {
  const start = performance.now();
  const elapsed = () => Math.round(performance.now() - start);
  const ask = () => invoke('demo-app', READ, { deviceCode: DEVICE });

  await ask();
  const took = elapsed();
  record('F-02', '超时保护', took < ANSWER_MS * options.patience, `${took}ms`);

  // All calls are started before the first is awaited, which is what makes them concurrent.
  const many = await Promise.all(Array.from({ length: AT_ONCE }, ask));
  const refused = many.filter((reply) => !succeeded(reply));
  const [first] = refused;
  const reason = first ? `，首个失败：${first.status} ${cutPoints(first.text, 200)}` : '';
  record('F-03', `并发 ${AT_ONCE} 次`, !first, `成功 ${AT_ONCE - refused.length}/${AT_ONCE}${reason}`);

  const answer = await readWithoutEngine(options.patience);
  const told = answer ? `status=${answer.status} code=${answer.json?.code}` : 'no response';
  // Both the HTTP status and the code in the body must fit; no answer at all is a failure, not an
  // outage rightly reported.
  record('F-01', 'Engine 不可达 → 503 不伪造', answer?.status === 503 && answer.json?.code === 4503, told);

  const { reads, everyMs } = options.longRun;
  let steady = 0;
  for (let n = 0; n < reads; n++) {
    if (succeeded(await ask())) steady++;
    // Waits for the next multiple of `everyMs` on the shared clock, so the reply's own time
    // doesn't add to the interval: done at 3240 ms with 1000 ms steps, it waits 760. A reply
    // slower than a step skips ticks and doesn't cause a burst.
    await pause(everyMs - (elapsed() % everyMs));
  }
  // Two misses are allowed: of 60 reads, 58 pass and 57 fail.
  record('F-04', '长跑稳定（60s 每秒调用）', steady >= reads - 2, `成功 ${steady}/${reads}`);
}

/** What a gateway says whose engine is gone: one of its own, so that nobody else's work is disturbed. */
async function readWithoutEngine(patience: number): Promise<FetchResult | null> {
  const start = (port: number) => startOwnGateway({ port, settings: { ENGINE_BASE: NO_ENGINE } });
  // Port 0 lets the system pick a free one; if that start fails too, the result is null.
  const gateway = await start(USUAL_PORT)
    .catch(() => start(0)) // the port may be taken
    .catch(() => null);
  if (!gateway) return null;
  try {
    const timeoutMs = OWN_GATEWAY_MS * patience;
    const { json } = await fetchJson(`${gateway.url}/dataauth/devkey`, { method: 'POST', timeoutMs });
    const key = json?.data?.key;
    const headers: Record<string, string> = key ? { 'x-data-api-key': key } : {};
    const read = { body: { deviceCode: DEVICE }, headers, timeoutMs };
    const answer = await fetchJson(`${gateway.url}/cap/${READ}/invoke`, read);
    return answer.error ? null : answer;
  } finally {
    await gateway.stop();
  }
}
