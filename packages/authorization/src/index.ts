export { describeError } from '#common';
export { APPROVAL_MODES, TIMEOUT_ACTIONS, WINDOW_RULES } from '#contracts/authorization';
export { DENY_REASONS, DENY_REASONS as CHAIN_ORDER } from '#contracts/decisions';
export { ApprovalGate, type ApprovalGateOptions } from './approval/gate.ts';
export { DEFAULT_REQUIRED_ROLE, DEFAULT_UNCONFIGURED_MODE, normalizeApprovalPolicy } from './approval/policy.ts';
export { checkDevice, checkQuota, checkScope, grantState, grantWindows } from './decision/checks.ts';
export { createDecider, type Decider, type DeciderOptions } from './decision/decider.ts';
export { AuthorizationConfigError, isConfigError } from './fault.ts';
export { AppRegistry } from './grants/app-registry.ts';
export { normalizeGrant } from './grants/grant.ts';
export { GrantStore, type GrantStoreOptions } from './grants/grant-store.ts';
export * from './time/business-time.ts';
export {
  CalendarRegistry,
  type CalendarTable,
  classifyDay,
  listCalendarIds,
  normalizeCalendar,
  resolveCalendar,
} from './time/calendar.ts';
export * from './time/time-window.ts';
