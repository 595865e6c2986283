import { fetchJson, inTries, textOf } from '#common';
import type { Alert, AlertNotice, NoticeKind, NotifyResult } from '#contracts/environment-alerts';
import type { Settings } from '../settings.ts';
import type { AlertStore } from './store.ts';

/** Tells alerts to the outside. */
export interface Notifier {
  notifyAlert(alert: Alert, kind?: NoticeKind): Promise<NotifyResult>;
  /** What became of the notices since this process started. */
  counts: Readonly<Record<'ok' | 'fail' | 'skipped', number>>;
}

const TRIES = 2;
const LIMIT_MS = 3000;
const PAUSE_MS = 300;

export function createNotifier(
  { alertWebhook, environmentId }: Pick<Settings, 'alertWebhook' | 'environmentId'>,
  store: Pick<AlertStore, 'noteNotify'>,
): Notifier {
  const counts = { ok: 0, fail: 0, skipped: 0 };

  async function notifyAlert(alert: Alert, kind: NoticeKind = 'alert'): Promise<NotifyResult> {
    if (!alertWebhook) {
      counts.skipped++;
      return { ok: false, skipped: true, reason: 'webhook_not_configured' };
    }
    const { id: alertId, rule, severity, message, at, detail } = alert;
    const notice: AlertNotice = { kind, alertId, rule, severity, message, at, detail: detail ?? null, environmentId };
    const outcome = await inTries(TRIES, PAUSE_MS, () => send(alertWebhook, notice));
    counts[outcome.ok ? 'ok' : 'fail']++;
    store.noteNotify(alertId, { at: new Date().toISOString(), kind, ...outcome });
    return outcome;
  }

  return { notifyAlert, counts };
}

async function send(webhook: string, notice: AlertNotice) {
  // A redirect would turn the notice into a mere visit, which any page answers with success.
  const reply = await fetchJson(webhook, { body: notice, timeoutMs: LIMIT_MS, redirect: 'manual' });
  const { status, json } = reply;
  if (reply.error) return { ok: false, status: 0, error: reply.detail };
  if (!reply.ok) return { ok: false, status, error: `HTTP ${status}` };
  // The relay took the notice and knows nobody to tell it to.
  if (json?.ok === false) return { ok: false, status, error: textOf(json.note) || `HTTP ${status}，ok=false` };
  return { ok: true, status, error: null };
}
