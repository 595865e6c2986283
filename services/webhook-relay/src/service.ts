/*
 * Takes a notice by POST, sends it to the configured targets at once and answers with one result
 * for each. A request passes the token check and the check for a rule, then deliverOnce gathers
 * the results, which passOn counts, logs and turns into a reply. Two maps in the closure share a
 * key of alert, kind and time: one holds deliveries still running, the other mixed outcomes. Both
 * live in memory, so a restart forgets them.
 */
import { asRecord, plainLine, Refusal, sameSecret, unescaped } from '#common';
import { answer, createService, type RouteContext, route, type Service } from '#server';
import type { RelayConfig } from './config.ts';
import { deliver, type RelayDelivery } from './deliver.ts';
import type { Notice } from './message.ts';

const MOST_PARTLY = 1000;

/** Takes the alerts of the environment service and passes each on to every robot. */
export function createRelay({ token, targets }: RelayConfig): Service {
  const underWay = new Map<string, Promise<RelayDelivery[]>>();
  /** What became of notices that some robots took and others didn't. Sent again, they go to those others alone. */
  const partly = new Map<string, RelayDelivery[]>();

  const sender = ({ params }: RouteContext) => {
    if (!sameSecret(unescaped(params.token!), token)) throw new Refusal('invalid_token', '入站令牌不正确');
  };

  /** The service sends a notice again before slow robots have answered: that one waits for the same outcome. */
  function deliverOnce(notice: Notice): Promise<RelayDelivery[]> {
    const { alertId, kind, at } = notice;
    // A notice without an alertId can't be told from another, so it gets no key: it is sent each
    // time and never remembered.
    const key = alertId ? JSON.stringify([alertId, kind, at]) : null;
    const running = key && underWay.get(key);
    if (running) return running;
    const before = key ? partly.get(key) : undefined;
    // Results keep the order of the targets, so index n means the same robot in both rounds. After
    // [ok, failed], a repeat reuses the first result and calls deliver for the second target
    // alone.
    const deliveries = Promise.all(targets.map((target, n) => (before?.[n]?.ok ? before[n] : deliver(target, notice))));
    if (!key) return deliveries;
    underWay.set(key, deliveries);
    return deliveries.then((results) => {
      underWay.delete(key);
      remember(key, results);
      return results;
    });
  }

  function remember(key: string, results: RelayDelivery[]): void {
    // Deleting first moves a key that is set again to the end of the map, which keeps the oldest
    // at the front for the eviction below.
    partly.delete(key);
    // Where all results agree there is nothing to single out: a later repeat goes to every target
    // again.
    if (results.every(({ ok }) => ok === results[0]?.ok)) return;
    partly.set(key, results);
    if (partly.size > MOST_PARTLY) partly.delete(partly.keys().next().value!);
  }

  async function passOn(notice: Notice) {
    const results = await deliverOnce(notice);
    const delivered = results.filter(({ ok }) => ok).length;
    const total = results.length;
    // With no targets 0 equals 0, so the status is 200 while `ok` is false and a note says why.
    // One delivery out of two gives 502.
    const isWhole = delivered === total;
    console.log(`[relay] ${plainLine(`${notice.kind || 'alert'} ${notice.rule}`)} → ${delivered}/${total} 成功`);
    for (const { id, type, ok, error } of results) {
      if (!ok) console.warn(`[relay] ${plainLine(`${id ?? type} 未送达：${error}`)}`);
    }
    const note = total === 0 ? { note: '没有配置 target，什么也没发' } : {};
    const data = { ok: isWhole && total > 0, delivered, total, results, ...note };
    return answer({ status: isWhole ? 200 : 502, data });
  }

  return createService({
    envelope: {
      success: (data) => data,
      refusal: ({ reason, message }) => ({ ok: false, reason, message }),
    },
    statuses: { invalid_token: 401 },
    noRoute: ({ req, url }) => new Refusal('not_found', `没有这个接口：${req.method} ${url.pathname}`),
    badBody(fault) {
      if (fault === 'too_large') throw new Refusal('payload_too_large', '请求体过大');
      throw new Refusal('bad_json', '请求体不是合法 JSON');
    },
    routes: [
      route('*', '/health', { body: 'none' }, () => ({
        ok: true,
        service: 'davudov-webhook-relay',
        targets: targets.map(({ id, type }) => ({ id, type })),
        tokenRequired: token !== '',
      })),
      route('POST', '/hook/*token', { caller: sender }, ({ body }) => {
        const notice = asRecord(body);
        if (!notice.rule) throw new Refusal('bad_alert', '缺少 rule');
        return passOn(notice as Notice);
      }),
    ],
  });
}
