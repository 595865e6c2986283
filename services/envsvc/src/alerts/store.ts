/*
 * Keeps the alerts in `alerts.json` in the given folder. Changes run inside `document.changeNow`,
 * whose callbacks alter the items in place and give back the method's result. An alert goes from
 * open to acked or resolved, and from acked to resolved; there is no way back, and a later hit of
 * the same key adds a new alert.
 */
import path from 'node:path';
import { documentStore, isRecord, newestFirst, newId, Refusal } from '#common';
import type { Alert, AlertStatus } from '#contracts/environment-alerts';

/** What a rule has found. */
export type AlertHit = Pick<Alert, 'rule' | 'severity' | 'key' | 'message' | 'detail'>;

/** Every alert that there ever was, oldest first. */
export interface AlertStore {
  all(): readonly Alert[];
  /** The unresolved alert of the same key when there is one, else a new one. */
  addAlert(hit: AlertHit): { alert: Alert; isNew: boolean };
  /** Both give those that they have resolved. */
  resolveAlert(key: string): Alert[];
  resolveByPrefix(prefix: string): Alert[];
  /**
   * `count` is the number of matches before `limit` cuts the list.
   */
  listAlerts(wanted: { limit?: number; status?: string }): { count: number; alerts: Alert[] };
  findAlert(id: string): Alert;
  /**
   * Refuses a resolved alert; one that is acked already gets a new `ackedAt`.
   */
  ackAlert(id: string): Alert;
  noteNotify(id: string, outcome: NonNullable<Alert['lastNotify']>): void;
}

export function createAlertStore(folder: string): AlertStore {
  const document = documentStore(path.join(folder, 'alerts.json'), checked, { damaged: 'set-aside' });
  const now = () => new Date().toISOString();

  // `ackAlert` passes the items of its own change, so that it alters the alert in that change and
  // not one from a separate read.
  function findAlert(id: string, alerts: readonly Alert[] = document.read().items): Alert {
    const found = alerts.find((alert) => alert.id === id);
    if (!found) throw new Refusal('alert_not_found', `告警不存在：${id}`);
    return found;
  }

  const resolve = (matches: (key: string) => boolean) =>
    document.changeNow(({ items }) => {
      // Acked alerts end as well, while those resolved before keep their `resolvedAt`.
      const ended = items.filter(({ status, key }) => status !== 'resolved' && matches(key));
      for (const alert of ended) Object.assign(alert, { status: 'resolved', resolvedAt: now() });
      return ended;
    });

  return {
    all: () => document.read().items,
    addAlert: (hit) =>
      document.changeNow(({ items }) => {
        // An acked alert still counts as known. It keeps its first time, message and detail; those
        // of the new hit are dropped.
        const known = items.find(({ key, status }) => key === hit.key && status !== 'resolved');
        if (known) return { alert: known, isNew: false };
        const { rule, severity, key, message, detail } = hit;
        const state = { status: 'open' as const, ackedAt: null, resolvedAt: null };
        const alert: Alert = { id: newId('al_', 4), at: now(), rule, severity, key, message, detail, ...state };
        items.push(alert);
        return { alert, isNew: true };
      }),
    resolveAlert: (wanted) => resolve((key) => key === wanted),
    resolveByPrefix: (prefix) => resolve((key) => key.startsWith(prefix)),
    listAlerts({ limit = 50, status }) {
      // The filter makes a new array, so sorting it leaves the stored order alone.
      const found = document.read().items.filter((alert) => !status || alert.status === status);
      return { count: found.length, alerts: found.sort(newestFirst(({ at }) => at)).slice(0, limit) };
    },
    findAlert,
    ackAlert: (id) =>
      document.changeNow(({ items }) => {
        const alert = findAlert(id, items);
        if (alert.status === 'resolved') throw new Refusal('alert_resolved', '告警已恢复，无需确认');
        return Object.assign(alert, { status: 'acked' satisfies AlertStatus, ackedAt: now() });
      }),
    noteNotify: (id, outcome) =>
      document.changeNow(({ items }) => {
        // Unlike `findAlert` this does not throw: an unknown id leaves the items as they are.
        const alert = items.find((one) => one.id === id);
        if (alert) alert.lastNotify = outcome;
      }),
  };
}

/**
 * Undefined becomes an empty list through the default; any other shape without an `items` array
 * gives null. The single alerts are not looked at.
 */
function checked(found: unknown = { items: [] }): { items: Alert[] } | null {
  return isRecord(found) && Array.isArray(found.items) ? (found as { items: Alert[] }) : null;
}
