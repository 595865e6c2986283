/*
 * Probes the configured servers over HTTP and sums up whether they answer, how fast, and what kind
 * of failure kept one silent. A caller of the cached entry gets the latest answer while it is
 * fresh, else joins the pass under way, else starts one. A pass turns the configuration into
 * targets, probes them in parallel and joins the results. The cache and the running passes belong
 * to one created instance, and both go by the configured addresses.
 */
import { fetchJson, transportCode } from '#common';
import { dataServiceHealth } from '#contracts/data-service';
import { envHealth } from '#contracts/environments';
import { marketHealth } from '#contracts/market-apps';
import type { ServiceProbe, ServicesConfig, ServicesHealth } from '#contracts/services';
import { servicesConfig } from '#profile';
import * as variables from './variables.ts';

export type ProbeTarget = Pick<ServiceProbe, 'name' | 'label' | 'url'>;

export function probeTargets(config: ServicesConfig): ProbeTarget[] {
  const targets: (ProbeTarget & { base: string })[] = [
    { name: 'data', label: '数据服务', base: config.data.base, url: config.data.base + dataServiceHealth.path },
    { name: 'market', label: '应用市场', base: config.center.base, url: config.center.base + marketHealth.path },
    { name: 'env', label: '环境管理', base: config.env.base, url: config.env.base + envHealth.path },
  ];
  // An unset server has to be dropped by its base, because its url would still hold the bare path.
  // The base itself stays out of the result.
  return targets.filter(({ base }) => base).map(({ base, ...target }) => target);
}

const DNS_CODES = new Set(['ENOTFOUND', 'EAI_AGAIN', 'EAI_FAIL', 'EAI_NONAME', 'EAI_SERVICE', 'ENODATA']);

/** Which of four kinds a failure is. No other word about it leaves the gateway. */
export function classifyProbeError(failure: unknown): NonNullable<ServiceProbe['error']> {
  // A string is taken as the code itself; anything else is asked for its transport code.
  const code = typeof failure === 'string' ? failure : transportCode(failure);
  const text = `${code} ${failure instanceof Error ? `${failure.message} ${String(failure.cause ?? '')}` : ''}`;
  // Timeouts are tested first, so a lookup that fails with "getaddrinfo ETIMEDOUT" counts as
  // timeout and not as dns_failed.
  if (code === 'aborted' || code === 'ABORT_ERR' || /ETIMEDOUT|_TIMEOUT\b|time(d)?\s*out/i.test(text)) return 'timeout';
  if (DNS_CODES.has(code) || /getaddrinfo|dns/i.test(text)) return 'dns_failed';
  return code === 'ECONNREFUSED' ? 'refused' : 'unreachable';
}

/**
 * Tells whether the project's servers answer, so that the pages can say who is at fault. One pass of probes serves all
 * who ask at the same time, and its answer the next few seconds.
 */
export function createServicesHealth(settings = variables.healthSettings()) {
  const inFlight = new Map<string, Promise<ServicesHealth>>();
  let latest: { at: number; key: string; answer: ServicesHealth } | null = null;

  async function probeService(target: ProbeTarget): Promise<ServiceProbe> {
    const start = performance.now();
    const reply = await fetchJson(target.url, { timeoutMs: settings.timeoutMs });
    const ms = Math.round(performance.now() - start);
    if (reply.status === 0) return { ...target, ok: false, status: 0, error: classifyProbeError(reply.error), ms };
    // A refusal only shows that the interface is protected; the server is there.
    const ok = reply.status < 500;
    // Only a server that is ok can be slow: with a limit of 3000, an answer after 3000 ms is slow,
    // a 503 after 5000 ms is not.
    return { ...target, ok, status: reply.status, error: null, ms, slow: ok && ms >= settings.slowMs };
  }

  async function servicesHealth(): Promise<ServicesHealth> {
    const config = servicesConfig();
    const targets = probeTargets(config);
    const checkedAt = new Date().toISOString();
    const { environmentId } = config;
    const { timeoutMs } = settings;
    if (targets.length === 0) {
      // With nothing to probe, reachable is true; only configured tells this from servers that
      // answered.
      return { configured: false, environmentId, reachable: true, checkedAt, timeoutMs, services: [] };
    }
    const services = await Promise.all(targets.map(probeService));
    const reachable = services.every((probe) => probe.ok);
    const slow = services.filter((probe) => probe.slow).map((probe) => probe.name);
    return { configured: true, environmentId, reachable, slow, checkedAt, timeoutMs, services };
  }

  async function servicesHealthCached(): Promise<ServicesHealth> {
    const { environmentId, data, center, env } = servicesConfig();
    const key = [environmentId, data.base, center.base, env.base].join('|');
    // Age counts from the end of the pass on a monotonic clock, so a changed system time doesn't
    // matter. With cacheMs 0 no answer is ever reused.
    if (latest?.key === key && performance.now() - latest.at < settings.cacheMs)
      return { ...latest.answer, cached: true };
    const running = inFlight.get(key);
    if (running) return running;
    const pass = servicesHealth();
    // Nothing is awaited between the lookup and this line, so two callers can't both start a pass
    // for the same key.
    inFlight.set(key, pass);
    try {
      const answer = await pass;
      latest = { at: performance.now(), key, answer };
      return answer;
    } finally {
      // Runs after a failure too; otherwise a rejected pass would be handed to everyone who asks
      // later.
      inFlight.delete(key);
    }
  }

  return { probeService, servicesHealth, servicesHealthCached };
}
