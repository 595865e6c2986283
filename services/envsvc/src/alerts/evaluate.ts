/*
 * Runs one round of alert checks: the newest release and plan, the quotas and, when probing, the
 * running environments are judged by the rules, and what they find goes to the store. The store
 * tells by key whether a hit is new, so a round can be repeated without a second notice for an
 * alert that is still unresolved. Endings are told as soon as the store has resolved them, new
 * alerts once all checks are done. Notices go out without being waited for.
 */
import { describeError, type Journal } from '#common';
import type { Alert, AlertEvaluation } from '#contracts/environment-alerts';
import type { EnvRelease, PlanRecord } from '#contracts/environment-releases';
import type { VmRecord } from '#contracts/environments';
import { askHealth } from '../adapters/health.ts';
import type { Dispatch } from '../hosts/dispatch.ts';
import type { Settings } from '../settings.ts';
import { isRemote } from '../store/hosts.ts';
import { RESOURCES, usage } from '../store/quota.ts';
import type { VmStore } from '../store/vms.ts';
import type { Notifier } from './notify.ts';
import { healthAlert, healthKey, planAlert, quotaAlert, quotaKeys, releaseAlert } from './rules.ts';
import type { AlertHit, AlertStore } from './store.ts';

const PROBE_MS = 1200;

interface Watched {
  settings: Settings;
  store: VmStore;
  releases: Journal<EnvRelease>;
  plans: Journal<PlanRecord>;
  dispatch: Dispatch;
  alerts: AlertStore;
  notifier: Notifier;
}

/** Looks once at all that alerts are about. `probe`: whether the back ends are asked how they are. */
export async function evaluateAlerts(parts: Watched, { probe = true } = {}): Promise<AlertEvaluation> {
  const { store, settings, releases, plans, alerts } = parts;
  const fresh: Alert[] = [];
  let created = 0;

  // Counts the hit whether or not it is new; a notice is due just for a key that had no unresolved
  // alert.
  const raise = (hit: AlertHit) => {
    const { alert, isNew } = alerts.addAlert(hit);
    created++;
    if (isNew) fresh.push(alert);
  };
  const tellEnd = (ended: Alert[]) => {
    for (const alert of ended) tell(parts, alert, 'resolved');
  };

  const vms = store.vms();
  const hits = [await judgeLast(releases, releaseAlert), await judgeLast(plans, planAlert)];
  for (const hit of hits) if (hit) raise(hit);

  for (const resource of RESOURCES) {
    // Three answers: a hit is raised, null ends this resource's alerts whatever hour their keys
    // carry, and undefined, for no limit, leaves them untouched.
    const hit = quotaAlert(resource, usage(vms), settings.quota);
    if (hit) raise(hit);
    else if (hit === null) tellEnd(alerts.resolveByPrefix(quotaKeys(resource)));
  }

  const running = vms.filter(({ status, port }) => status === 'running' && port);
  for (const vm of probe ? running : []) {
    const fault = await faultOf(parts, vm);
    if (fault === null) {
      tellEnd(alerts.resolveAlert(healthKey(vm.id)));
      continue;
    }
    const hit = healthAlert(vm);
    console.warn(`[envsvc] ${hit.message}：${fault}`);
    raise(hit);
  }
  // The loop above passes over environments that were stopped, removed or left without a port, so
  // their alerts are ended here. Without probing, alerts of running ones stay as they are.
  const watched = new Set(running.map(({ id }) => healthKey(id)));
  for (const { rule, key } of alerts.all()) {
    if (rule === 'vm_unhealthy' && !watched.has(key)) tellEnd(alerts.resolveAlert(key));
  }

  for (const alert of fresh) tell(parts, alert, 'alert');
  return { ok: true, created, open: alerts.listAlerts({ status: 'open' }).count };
}

async function judgeLast<T>(history: Journal<T>, judge: (last: T) => AlertHit | null): Promise<AlertHit | null> {
  const [last] = await history.newest({ limit: 1, lines: 200 });
  return last ? judge(last) : null;
}

/** What keeps a back end from being healthy. The port of one on another host means nothing here: its agent is asked. */
async function faultOf({ dispatch }: Watched, vm: VmRecord): Promise<string | null> {
  // Dispatch fails for any unhealthy answer, so fulfilment alone means healthy and the status is
  // dropped.
  if (isRemote(vm)) return dispatch.health(vm).then(() => null, describeError);
  const { ok, status, detail } = await askHealth(vm.port!, PROBE_MS);
  return ok ? null : detail || `HTTP ${status}`;
}

/** Nobody waits for the outcome; it stands in the alert. */
function tell({ notifier }: Watched, alert: Alert, kind: 'alert' | 'resolved'): void {
  // The callers do not await this; without the catch a failure would be an unhandled rejection.
  notifier.notifyAlert(alert, kind).catch((error) => console.error(`[envsvc] 告警外送失败：${describeError(error)}`));
}
