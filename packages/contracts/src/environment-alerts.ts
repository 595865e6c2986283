import { call } from './call.ts';

export type AlertRule = 'release_failed' | 'plan_failed' | 'quota_high' | 'vm_unhealthy';
export type AlertStatus = 'open' | 'acked' | 'resolved';
export type NoticeKind = 'alert' | 'resolved';

/** Something that an operator of the environments should look at. */
export interface Alert {
  id: string;
  /** When it was raised. */
  at: string;
  rule: AlertRule;
  severity: 'high' | 'warn';
  /** What it is about: there is at most one unresolved alert of each. */
  key: string;
  message: string;
  detail: Record<string, unknown> | null;
  status: AlertStatus;
  ackedAt: string | null;
  resolvedAt: string | null;
  /** What became of the last notice; absent while none had anywhere to go. */
  lastNotify?: { at: string; kind: NoticeKind; ok: boolean; status: number; error: string | null };
}

/** How an alert, or its end, is told to the outside. */
export interface AlertNotice extends Pick<Alert, 'rule' | 'severity' | 'message' | 'at' | 'detail'> {
  kind: NoticeKind;
  alertId: string;
  /** The deployment; empty when it has no name. */
  environmentId: string;
}

export type NotifyResult =
  | { ok: boolean; status: number; error: string | null }
  | { ok: false; skipped: true; reason: 'webhook_not_configured' };

/** How often a rule hit, alerts included that were there already, and how many nobody has seen to yet. */
export interface AlertEvaluation {
  ok: true;
  created: number;
  open: number;
}

/** Newest first. */
export const listAlerts = call<{ limit?: number; status?: AlertStatus }, { count: number; alerts: Alert[] }>(
  'GET',
  '/env/alerts',
);

/** `probe` as false leaves the apps alone. */
export const evaluateAlerts = call<{ probe?: boolean }, AlertEvaluation>('POST', '/env/alerts/evaluate');
export const ackAlert = call<null, Alert>('POST', '/env/alerts/:id/ack');
export const notifyAlert = call<null, { id: string; notify: NotifyResult }>('POST', '/env/alerts/:id/notify');
