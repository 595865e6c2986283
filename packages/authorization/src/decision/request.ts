import { asRecord, isRecord } from '#common';
import { ACCESS_VALUES, type Access, type ApprovalRecord } from '#contracts/authorization';
import type { AuthorizationRequest, RequestScope } from '#contracts/decisions';
import { oneOf, plainText } from '../values.ts';

/** A request as the chain reads it. What else it carries travels along to the decision hook. */
export interface NormalizedRequest extends AuthorizationRequest {
  appId: string;
  capabilityId: string;
  /** Raised where the capability is declared as a write. */
  access: Access;
  scope: RequestScope;
  deviceId: string | null;
  approvers: readonly string[];
  approvalRecord: ApprovalRecord | null;
}

export function normalizeRequest(request: AuthorizationRequest | null | undefined): NormalizedRequest {
  const given: AuthorizationRequest = asRecord(request);
  return {
    ...given,
    appId: typeof given.appId === 'string' ? given.appId.trim() : '',
    capabilityId: typeof given.capabilityId === 'string' ? given.capabilityId.trim() : '',
    access: oneOf(given.access ?? 'read', ACCESS_VALUES, '请求 access'),
    scope: isRecord(given.scope) ? given.scope : {},
    deviceId: plainText(given.deviceId) || null,
    approvers: Array.isArray(given.approvers) ? given.approvers : [],
    approvalRecord: given.approvalRecord ?? null,
  };
}
