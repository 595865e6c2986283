import type { IncomingMessage } from 'node:http';
import type { AuditLog } from '#audit';
import { cutPoints, describeError, readHeader, sameSecret, textOf } from '#common';
import type { Settings } from '../settings.ts';

/** Somebody in the market's back office, who may look at connectors and test them without a data key. */
export interface ConnectorAdmin {
  source: 'admin' | 'market';
  actor: string;
}

/** Null when neither token is right: then the caller has to show a key. */
export function connectorAdmin(
  { headers }: IncomingMessage,
  { settings }: { settings: Settings },
): ConnectorAdmin | null {
  const shown = textOf(headers['x-data-admin-token']) || textOf(headers['x-data-admin']);
  const isAdmin = sameSecret(shown, settings.adminToken);
  if (!isAdmin && !sameSecret(textOf(headers['x-market-token']), settings.marketToken)) return null;
  const actor = cutPoints(readHeader(headers['x-user-email']), 120) || 'market-admin';
  return { source: isAdmin ? 'admin' : 'market', actor };
}

interface AdminAccess {
  /** Null for the whole list. */
  connectorId: string | null;
  /** Why it failed. */
  fault?: string | null;
  /** Given by a test. */
  latencyMs?: number;
}

export function auditConnectorAdmin(
  { audit }: { audit: AuditLog },
  { actor }: ConnectorAdmin,
  { connectorId, fault = null, latencyMs }: AdminAccess,
  action: 'read' | 'test' = 'read',
): void {
  try {
    audit.append({
      capabilityId: `data.connector.admin_${action}`,
      capabilityTitle: action === 'read' ? '连接器只读（后台）' : '连接器连通性测试（后台）',
      actor,
      outcome: fault ? 'error' : 'success',
      reason: fault,
      elapsedMs: latencyMs ?? null,
      params: { keys: ['connectorId'], codes: [connectorId ?? 'connectors'] },
    });
  } catch (error) {
    console.warn(`[data/connectors] 管理令牌审计写入失败: ${describeError(error)}`);
  }
}
