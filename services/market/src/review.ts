/** What a machine finds out about a version before a person decides whether it may be published. */
export { BACKEND_MODES, backendUrlKind } from './review/backend.ts';
export { approvedCapabilities, dataScopesOf } from './review/catalogues.ts';
export { runGates } from './review/gates.ts';
export { normalizeScopes, type RequestedScope } from './review/scopes.ts';
export { type GateSummary, HARD_GATES, summarize } from './review/summary.ts';
export { canTransition, downloadable, STATUS_LABEL, TRANSITIONS } from './store/statuses.ts';
