export * from './approvals.ts';
export { type AuditSink, type CallRecord, summarizeParams } from './audit-trail.ts';
export type { CallContext } from './authorize.ts';
export { approveTicket, carryOut, closeTicket, rejectTicket } from './decide-approval.ts';
export {
  createEngineClient,
  type DevicePlace,
  devicesIn,
  type EngineClient,
  type EngineClientOptions,
  identityOf,
} from './engine-client.ts';
export {
  AUTHZ_STATUS,
  AuthzError,
  CAP_ERRORS,
  EngineError,
  type ErrorKind,
  errorKind,
  type RefusalReason,
} from './errors.ts';
export { createGuard, type Guard, type GuardData, LAB_DEVICES, seedDemoAuthz, TEMPLATE_PUMP } from './guard.ts';
export { type CapabilityHandler, HANDLERS } from './handlers.ts';
export { type CapabilityRegistry, createRegistry } from './registry.ts';
export * from './service.ts';
export * from './tool-payload.ts';
export { dataUsage } from './usage.ts';
