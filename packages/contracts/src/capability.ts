import type { Access } from '#contracts/authorization';
import type { Channel, Sensitivity } from '#contracts/protocol';
import { call } from './call.ts';

/** What is said of a write whose outcome nobody told. */
export const WRITE_IN_DOUBT = '写入可能已生效，请先核对设备状态';

/** Why an app gets nothing although its key is still good. */
export const GRANT_ENDED = '应用的数据授权已经到期或被收回，请重新申请';

/** A named ability of the station's equipment, as the catalogue lists it. */
export interface CapabilityEntry {
  /** Dotted, such as `device.get_properties`. */
  id: string;
  title: string;
  /** One sentence by which the model decides whether to choose the capability. */
  description: string;
  access: Access;
  sensitivity: Sensitivity;
  channel: Channel;
  /** Parameter name → type text, such as `string` or `string[]?`. */
  input: Record<string, string>;
  /** Name of the agent's tool. */
  tool: string;
  /** Whether the capability can be called; others are only announced. */
  implemented: boolean;
}

export interface CapabilityList {
  /** Base address of the IoT engine. */
  engine: string;
  count: number;
  capabilities: CapabilityEntry[];
  authzEnabled: boolean;
  auditEnabled: boolean;
}

export type CapabilitySummary = Pick<CapabilityEntry, 'id' | 'title' | 'access' | 'sensitivity'>;

/** A call's parameters, as the caller sent them. */
export type CapabilityParams = Record<string, unknown>;

/** What became of one capability call. Refusals and failures are errors, not results. */
export type CapabilityInvokeResult = ExecutedCall | HeldCall;

/** The call ran. The capability's own result stands among these members. */
export interface ExecutedCall {
  capability: CapabilitySummary;
  appId: string | null;
  /** Null when authorization is switched off. */
  decision: { allow: true; matchedGrantId: string | null } | null;
  elapsedMs: number;
  /** The call's entry in the audit log. */
  traceId?: string;
  requiresApproval?: undefined;
  [result: string]: unknown;
}

/** The call waits for somebody's approval; nothing reached a device. */
export interface HeldCall {
  capability: CapabilitySummary;
  appId: string | null;
  requiresApproval: true;
  reason: 'approval_required';
  message: string;
  /** The parameters of the call. */
  requested: CapabilityParams;
  matchedGrantId: string | null;
  /** Names the `ApprovalTicket`. */
  approvalId: string;
  executed: false;
}

/** A held call that ran after its approval, with the capability's own result among these members. */
export interface ApprovedCall {
  approvalId: string;
  executedFromApproval: true;
  traceId?: string;
  [result: string]: unknown;
}

export type ApprovalStatus = 'pending' | 'approved' | 'rejected' | 'expired' | 'executed';

/** One write that waits for an approver. It is good for one execution. Times are ISO 8601 texts. */
export interface ApprovalTicket {
  id: string;
  appId: string | null;
  /** A capability, or `connector:<connector>:<service>`. */
  capabilityId: string;
  deviceCode: string | null;
  /** Unchanged, so that the approver sees exactly what is approved. */
  params: CapabilityParams;
  /** Who asked. */
  actor: string | null;
  matchedGrantId: string | null;
  status: ApprovalStatus;
  createdAt: string;
  expiresAt: string;
  /** Who approved or rejected it. */
  approvedBy: string | null;
  comment: string | null;
  executedAt: string | null;
  approvedAt?: string;
  rejectedAt?: string;
  expiredAt?: string;
  /** What the execution reported. */
  result?: unknown;
}

export interface ApprovalStats {
  total: number;
  /** Only the statuses that occur. */
  byStatus: Partial<Record<ApprovalStatus, number>>;
  ttlMin: number;
  /** In memory, tickets are lost when the process ends. */
  storage: 'file' | 'memory';
  dir: string | null;
}

/** How a tool tells the agent that a write was held. The chat page draws an approval card from it. */
export interface ApprovalToolPayload {
  requiresApproval: true;
  reason: string;
  /** Without an id there is nothing to approve, and no card. */
  approvalId: string;
  message: string;
  requested: Record<string, unknown>;
  currentValue: unknown;
  capability: { id: string; title: string };
  appId: string;
}

/** A device of the engine's catalogue, with the places and systems above it. */
export interface EngineDevice {
  projectCode: string;
  projectName: string;
  locationCode: string;
  locationName: string;
  systemCode: string;
  systemName: string;
  subSystemCode: string;
  subSystemName: string;
  deviceCode: string;
  deviceName: string;
  online: boolean;
  deviceModel: string | null;
}

export interface EngineProperty {
  code: string;
  name: string;
  description: string;
  value: unknown;
  valueType: string;
  unit: string;
  /** `read`, `write` or `read_write`. */
  readWrite: string;
  enumItems: { value: unknown; name: string }[];
  /** `good` or what is wrong with the value; empty when the engine does not say. */
  quality: string;
  occurredAtMs: number | null;
  displayOrder: number;
}

/** A device of the simulated business systems. */
export interface SimulatedDevice extends Pick<EngineDevice, 'deviceCode' | 'deviceName' | 'online'> {
  /** Its values by their codes. */
  props: Record<string, unknown>;
}

/** What an app has used of the data that it was granted, counted over its newest calls. */
export interface AppDataUsage {
  appId: string;
  /** Most called first. */
  nodes: { system: string; deviceType: string; dataDomain: string; calls: number; denied: number; granted: boolean }[];
  calls: number;
  denied: number;
  lastUsedAt: string | null;
  /** Grants in force; absent when there are none. */
  grantCount?: number;
  note?: string;
}

export const listCapabilities = call<null, CapabilityList>('GET', '/cap/list');
export const callCapability = call<CapabilityParams, CapabilityInvokeResult>('POST', '/cap/:capId/invoke');

/** Which of its granted data an app has called. */
export const appDataUsage = call<null, AppDataUsage>('GET', '/catalog/apps/:appId/usage');

export const simulatedDevices = call<null, { devices: SimulatedDevice[] }>('GET', '/sim/devices');

/** The writes that this machine holds itself, because no data service is set up; newest first. */
export const heldWrites = call<
  { status?: string },
  { count: number; approvals: ApprovalTicket[]; stats: ApprovalStats }
>('GET', '/approvals');

/** Carries the write out, once. */
export const approveHeldWrite = call<{ comment?: string }, { approvalId: string; status: 'executed'; result: unknown }>(
  'POST',
  '/approvals/:id/approve',
);
