/** What a machine finds out about a version before a person decides whether it may be published. */
export { BACKEND_MODES, backendUrlKind } from './apps/review/backend.ts';
export { approvedCapabilities, dataScopesOf } from './apps/review/catalogues.ts';
export { runGates } from './apps/review/gates.ts';
export { normalizeScopes, type RequestedScope } from './apps/review/scopes.ts';
export { type GateSummary, HARD_GATES, summarize } from './apps/review/summary.ts';
export { canTransition, downloadable, STATUS_LABEL, TRANSITIONS } from './apps/store/statuses.ts';
