import { isRecord } from '#common/text';
import type { Access, Sensitivity } from '#contracts/authorization';

/** `manifest.json` of a connector package. A running connector registers the same document. It may hold more. */
export interface ConnectorManifest {
  kind: 'connector';
  connectorId: string;
  name?: string;
  /** The owner's system that it serves, such as `BAS`. */
  system: string;
  version: string;
  protocol: { type: string; endpoint?: string };
  dataDomains: DataDomain[];
  devices: { deviceType: string; deviceCodePattern?: string }[];
  health?: { intervalSec?: number };
  description?: string;
  requestedCapabilities?: string[];
  author?: string;
  [more: string]: unknown;
}

/** One kind of data of a system. It belongs to one connector only. */
export interface DataDomain {
  id: string;
  title?: string;
  access?: Access | '*';
  /** Why it writes. */
  reason?: string;
  sensitivity?: Sensitivity;
}

/** What every connector offers, built in or packaged. An operation fails with a `DriverFault`. */
export interface ConnectorDriver {
  /** The upstream address, for people. */
  base?: string;
  health(): Promise<DriverRecord>;
  catalog(): Promise<DriverRecord>;
  devices(query: DeviceQuery): Promise<DriverRecord>;
  properties(deviceCode: string): Promise<DriverRecord>;
  history?(deviceCode: string, propertyCode: string, options: HistoryOptions): Promise<DriverRecord>;
  /** Carries out one write or service call, after somebody has approved it. */
  callService(deviceCode: string, service: string, params: Record<string, unknown>): Promise<unknown>;
}

export type DriverRecord = Record<string, unknown>;

/** Numbers may come as their text. */
export interface DeviceQuery {
  location?: string;
  system?: string;
  model?: string;
  q?: string;
  online?: boolean;
  limit?: number | string;
  offset?: number | string;
}

export interface HistoryOptions {
  hours?: number | string;
  page?: number | string;
  pageSize?: number | string;
}

/** What an error of a driver carries beside its message. */
export interface DriverFault {
  message: string;
  /** In lower snake case. */
  code: string;
  httpStatus: number;
  detail: unknown;
}

const CONNECTOR_ID = /^[a-z][a-z0-9-]{1,38}$/;
const SYSTEM = /^[A-Za-z0-9-]{2,24}$/;
const VERSION = /^\d+\.\d+\.\d+/;
const DOMAIN_ID = /^[A-Za-z][A-Za-z0-9]{1,30}$/;
const DEVICE_TYPE = /^[A-Za-z][A-Za-z0-9-]{1,30}$/;

export function isConnectorId(value: unknown): value is string {
  return matches(value, CONNECTOR_ID);
}

/** The first rule that a manifest breaks, in words; null when it keeps them all. */
export function validateConnectorManifest(
  manifest: unknown,
  /** A package must say why it writes; a running connector need not. */
  { writesNeedReason = true }: { writesNeedReason?: boolean } = {},
): string | null {
  if (!isRecord(manifest)) return 'manifest 必须是对象';
  const { kind, connectorId, system, version, protocol, dataDomains, devices } = manifest;
  if (kind !== 'connector') return 'kind 必须是 connector';
  if (!isConnectorId(connectorId)) return 'connectorId 需小写字母开头、只含 a-z0-9-';
  if (!matches(system, SYSTEM)) return 'system 不合法';
  if (!matches(version, VERSION)) return 'version 需形如 1.0.0';
  if (!isRecord(protocol) || !protocol.type) return 'protocol.type 必填';
  if (!Array.isArray(dataDomains) || dataDomains.length === 0) return 'dataDomains 必须是非空数组';
  for (const domain of dataDomains) {
    const fault = domainFault(isRecord(domain) ? domain : {}, writesNeedReason);
    if (fault) return fault;
  }
  if (!Array.isArray(devices) || devices.length === 0) return 'devices 必须是非空数组';
  const unnamed = devices.find((device) => !matches(device?.deviceType, DEVICE_TYPE));
  return unnamed === undefined ? null : `devices[].deviceType 不合法：${unnamed?.deviceType ?? ''}`;
}

function domainFault({ id, access, reason, sensitivity }: Record<string, unknown>, needReason: boolean): string | null {
  if (!matches(id, DOMAIN_ID)) return `dataDomain.id 不合法：${id ?? ''}`;
  if (access && !['read', 'write', '*'].includes(String(access))) return `dataDomain.access 只能是 read|write：${id}`;
  if (needReason && access === 'write' && !reason) return `写域必须写理由（reason）：${id}`;
  if (sensitivity && !['P1', 'P2', 'P3'].includes(String(sensitivity))) {
    return `dataDomain.sensitivity 只能是 P1|P2|P3：${id}`;
  }
  return null;
}

function matches(value: unknown, pattern: RegExp): boolean {
  return pattern.test(String(value ?? ''));
}
