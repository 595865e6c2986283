/*
 * Takes a call by name, finds its capability, asks for a permit and then refuses it, holds it for
 * approval or runs it on the engine. `invoke` opens the audit report before anything can be
 * refused and passes it on, and whichever function finishes the call also ends the report. A held
 * call returns later as an approved ticket through `executeApproved`, which goes to the handler
 * without a new permit. All of them work on the one `Parts` object that `createCapabilityService`
 * builds.
 */
import type {
  ApprovalTicket,
  ApprovedCall,
  CapabilityEntry,
  CapabilityInvokeResult,
  CapabilityList,
  CapabilityParams,
  CapabilitySummary,
  ExecutedCall,
  HeldCall,
} from '#contracts/capability';
import { type ApprovalLedger, approvalLedger } from './approvals.ts';
import { type AuditSink, type CallRecord, type CallReport, reportCall, summarizeParams } from './audit-trail.ts';
import { authorize, type CallContext, deviceOf, type Permit } from './authorize.ts';
import { closeTicket } from './decide-approval.ts';
import { createEngineClient, type EngineClient } from './engine-client.ts';
import { CAP_ERRORS, EngineError, errorKind } from './errors.ts';
import { createGuard, type Guard, type GuardData, seedDemoAuthz } from './guard.ts';
import { type CapabilityHandler, handlerOf } from './handlers.ts';
import { type CapabilityRegistry, createRegistry } from './registry.ts';

export interface CapabilityServiceOptions {
  engineBase?: string;
  engineToken?: string;
  /** Where the capabilities are listed; each service ships its own catalogue. */
  capabilityFile: string;
  timeoutMs?: number;
  authz?: {
    /** On unless `CAP_DISABLE_AUTHZ` is 1, a switch for troubleshooting. */
    enabled?: boolean;
    /** In place of the demo apps and grants. */
    data?: Omit<GuardData, 'clock'>;
    clock?: GuardData['clock'];
  };
  audit?: AuditSink | null;
  /** In place of this machine's own. */
  approvals?: ApprovalLedger;
}

/** The one door to the station's equipment. Each call through it leaves one entry in the audit log. */
export interface CapabilityService {
  list(): CapabilityList;
  /** Calls a capability by its id or tool name. Raises an `AuthzError` or an `EngineError` when it doesn't run. */
  invoke(capabilityId: string, params?: CapabilityParams, context?: CallContext): Promise<CapabilityInvokeResult>;
  /** Carries out what a ticket holds. Only for who has just approved the ticket: nothing is checked again. */
  executeApproved(ticket: ApprovalTicket): Promise<ApprovedCall>;
  readonly engine: EngineClient;
  readonly capabilityFile: string;
  readonly authzEnabled: boolean;
  readonly guard: Guard;
  readonly audit: AuditSink | null;
}

interface Parts {
  engine: EngineClient;
  registry: CapabilityRegistry;
  guard: Guard;
  authzEnabled: boolean;
  audit: AuditSink | null;
  /**
   * A function, so that the machine's own ledger is fetched only when a call is held or a ticket
   * closed, and not when the service is built.
   */
  approvals(): ApprovalLedger;
}

export function createCapabilityService(options: CapabilityServiceOptions): CapabilityService {
  const { engineBase: base, engineToken: token, timeoutMs, authz = {}, audit = null } = options;
  const engine = createEngineClient({ base, token, timeoutMs });
  const registry = createRegistry(options.capabilityFile);
  const guard = createGuard({ ...(authz.data ?? seedDemoAuthz()), clock: authz.clock });
  // An explicit `enabled`, even false, wins over the environment. The variable is read once here,
  // so changing it later does not affect a service already built.
  const authzEnabled = authz.enabled ?? process.env.CAP_DISABLE_AUTHZ !== '1';
  const approvals = () => options.approvals ?? approvalLedger();
  const parts: Parts = { engine, registry, guard, authzEnabled, audit, approvals };
  return {
    list() {
      const { capabilities } = registry.load();
      return { engine: engine.base, count: capabilities.length, capabilities, authzEnabled, auditEnabled: !!audit };
    },
    invoke: (capabilityId, params = {}, context = {}) => invoke(parts, capabilityId, params, context),
    executeApproved: (ticket) => executeApproved(parts, ticket),
    engine,
    capabilityFile: registry.file,
    authzEnabled,
    guard,
    audit,
  };
}

/** A call whose capability is known and can run. */
interface Call {
  entry: CapabilityEntry;
  handler: CapabilityHandler;
  params: CapabilityParams;
  context: CallContext;
  /**
   * A `performance.now()` reading, good for measuring elapsed time but not a date.
   */
  startedAt: number;
  report: CallReport;
}

async function invoke(
  parts: Parts,
  capabilityId: string,
  params: CapabilityParams,
  context: CallContext,
): Promise<CapabilityInvokeResult> {
  const { registry, authzEnabled, audit } = parts;
  const startedAt = performance.now();
  const entry = registry.load().capabilities.find(({ id, tool }) => id === capabilityId || tool === capabilityId);
  const { appId = null, keyId = null, auth = null } = context;
  // Opened before the handler is looked up, so that calls to unknown capabilities are logged too.
  // Parameters go in as a summary, not as they came.
  const report = reportCall(audit, {
    appId,
    keyId,
    auth,
    ...describeEntry(entry, capabilityId),
    deviceCode: deviceOf(params),
    params: summarizeParams(params),
  });
  const handler = entry && handlerOf(entry.id);
  if (!handler) {
    // The log separates the two cases by reason. For an unknown name it says
    // `capability_not_found`, while the error thrown has the kind `not_found`.
    await report.end({ outcome: 'error', reason: entry ? 'not_implemented' : 'capability_not_found' });
    throw missing(entry, capabilityId);
  }
  // If authorization itself breaks, for example because the engine is unreachable, `failed` logs
  // an error and throws again, so the call ends here and does not count as denied. A null permit
  // means authorization is off.
  const permit = authzEnabled ? await authorize(parts, entry, params, context).catch(failed(report)) : null;
  if (permit?.kind === 'refused') {
    // `permit.record` is spread last, so its fields win over those before it.
    await report.end({ outcome: 'denied', reason: permit.error.reason, ...permit.record });
    throw permit.error;
  }
  const call = { entry, handler, params, context, startedAt, report };
  return permit?.kind === 'held' ? hold(parts, call, permit) : execute(parts, call, permit);
}

/**
 * Parks the call as a ticket and answers without touching the engine. The ticket is created before
 * the report ends, because the audit entry has to carry its id. It stores the full `params`, which
 * `executeApproved` will run.
 */
async function hold(parts: Parts, call: Call, permit: Permit & { kind: 'held' }): Promise<HeldCall> {
  const { entry, params, context, report } = call;
  const { appId = null, actor = null } = context;
  const { matchedGrantId, message } = permit;
  const reason = 'approval_required';
  const { id: approvalId } = parts
    .approvals()
    .create({ appId, capabilityId: entry.id, deviceCode: deviceOf(params), params, actor, matchedGrantId });
  await report.end({ outcome: reason, reason, matchedGrantId, approvalId });
  return {
    capability: summaryOf(entry),
    appId,
    requiresApproval: true,
    reason,
    message,
    requested: params,
    matchedGrantId,
    approvalId,
    executed: false,
  };
}

/** Runs a call that is allowed, or any call where authorization is switched off: `permit` is null then. */
async function execute(
  { engine }: Parts,
  { entry, handler, params, context, startedAt, report }: Call,
  permit: (Permit & { kind: 'allowed' }) | null,
): Promise<ExecutedCall> {
  const { appId = null, actor = null } = context;
  const matchedGrantId = permit?.matchedGrantId ?? null;
  const record: CallRecord = { matchedGrantId, ...(permit?.autoApproved && { autoApproved: true }) };
  // `authorized` is false when authorization is off; a write is then only checked and comes back
  // with `executed: false`.
  const run = () => handler.run(engine, params, { authorized: permit !== null });
  let result: Record<string, unknown>;
  try {
    // The second argument gives the fields for the entry that is written if the process ends while
    // the handler runs, so that the log still names the actor.
    result = await report.during(run, { ...record, actor });
  } catch (error) {
    // `failed` ends by throwing, so `result` is set whenever the code below runs.
    return failed(report, record)(error);
  }
  const elapsedMs = Math.round(performance.now() - startedAt);
  const traceId = await report.end({ ...record, actor, outcome: 'success' });
  // The handler's fields come after the common ones and replace those of the same name. `traceId`
  // is added only if the audit sink supplied one.
  return {
    capability: summaryOf(entry),
    appId,
    decision: permit && { allow: true, matchedGrantId },
    elapsedMs,
    ...result,
    ...(traceId && { traceId }),
  };
}

/**
 * Makes a handler that logs an error and then throws the same error on, so the caller sees the
 * original. `record` keeps what was known before the failure, such as the matched grant.
 */
function failed(report: CallReport, record: CallRecord = {}) {
  return async (error: unknown): Promise<never> => {
    const kind = errorKind(error);
    await report.end({ ...record, outcome: 'error', reason: kind, errorCode: String(CAP_ERRORS[kind]) });
    throw error;
  };
}

/**
 * Runs a ticket's stored call with `authorized: true`. The ticket is closed as the last step,
 * after the handler has succeeded; if the handler throws, the error is logged and the ticket stays
 * approved.
 */
async function executeApproved(parts: Parts, ticket: ApprovalTicket): Promise<ApprovedCall> {
  const { engine, registry, audit, approvals } = parts;
  const { id: approvalId, appId, capabilityId, deviceCode, params = {}, approvedBy } = ticket;
  // Matches by id alone, since `hold` stores the entry's id even when the call used the tool name.
  const entry = registry.load().capabilities.find(({ id }) => id === capabilityId);
  const handler = entry && handlerOf(entry.id);
  if (!handler) throw missing(entry, capabilityId);
  const report = reportCall(audit, {
    appId,
    keyId: null,
    auth: 'approval',
    approvalId,
    ...describeEntry(entry, capabilityId),
    deviceCode,
    params: summarizeParams(params),
  });
  let result: Record<string, unknown>;
  try {
    result = await report.during(() => handler.run(engine, params, { authorized: true }), { approvedBy });
  } catch (error) {
    await report.end({ outcome: 'error', reason: error instanceof EngineError ? error.kind : 'error' });
    throw error;
  }
  const traceId = await report.end({ outcome: 'success', approvedBy });
  closeTicket(approvalId, { ok: true }, approvals());
  return { ...result, approvalId, executedFromApproval: true, ...(traceId && { traceId }) };
}

function missing(entry: CapabilityEntry | undefined, capId: string): EngineError {
  return entry
    ? new EngineError('not_implemented', `capability not implemented: ${capId}`, { capId })
    : new EngineError('not_found', `capability not found: ${capId}`, { capId });
}

function summaryOf({ id, title, access, sensitivity }: CapabilityEntry): CapabilitySummary {
  return { id, title, access, sensitivity };
}

/**
 * A known entry is described by its own id, whichever name was called: `train_position` is logged
 * as `train.position`. An unknown one keeps the name as it was called, with null for the rest.
 */
function describeEntry(entry: CapabilityEntry | undefined, capabilityId: string): CallRecord {
  const { id = capabilityId, title = null, access = null, sensitivity = null } = entry ?? {};
  return { capabilityId: id, capabilityTitle: title, access, sensitivity };
}
