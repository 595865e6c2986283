import { asRecord, isRecord, textOf } from '#common';
import type { ApprovalToolPayload } from '#contracts/capability';

export interface HeldToolCall {
  /** The held result, as the serving side answered it. */
  data?: unknown;
  /** What the tool was called with. */
  args?: unknown;
  capabilityId?: string;
  appId?: string;
}

/** What a tool answers for a held write: the agent reads it, and the chat page draws an approval card from it. */
export function approvalToolPayload(call: HeldToolCall = {}): ApprovalToolPayload {
  const data = asRecord(call.data);
  const { deviceCode = null, code = null, value = null } = asRecord(call.args);
  const capability = asRecord(data.capability);
  return {
    requiresApproval: true,
    reason: textOf(data.reason) || 'approval_required',
    approvalId: textOf(data.approvalId),
    message: textOf(data.message) || '该操作需要审批，未下发。',
    requested: isRecord(data.requested) ? data.requested : { deviceCode, code, value },
    currentValue: data.currentValue ?? null,
    capability: { id: textOf(capability.id) || textOf(call.capabilityId), title: textOf(capability.title) },
    appId: textOf(data.appId) || textOf(call.appId),
  };
}
