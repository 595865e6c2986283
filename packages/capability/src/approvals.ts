import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { documentStore, installPath, isRecord, newId, recordsIn } from '#common';
import type { ApprovalStats, ApprovalStatus, ApprovalTicket, CapabilityParams } from '#contracts/capability';

/** What is held for approval. */
export interface HeldOperation {
  appId: string | null;
  capabilityId: string;
  deviceCode?: string | null;
  params?: CapabilityParams;
  actor?: string | null;
  matchedGrantId?: string | null;
}

export interface Approver {
  by?: string;
  comment?: string;
}

export type ApprovalOutcome =
  | { ok: true; record: ApprovalTicket }
  | { ok: false; reason: 'not_found' | `not_pending:${ApprovalStatus}`; record?: ApprovalTicket };

/**
 * The operations that wait for an approver. Processes may share a ledger: every change is made under a lock, so that
 * of two approvals of one ticket only one succeeds, and only its caller executes the operation.
 */
export interface ApprovalLedger {
  create(operation: HeldOperation): ApprovalTicket;
  approve(id: string, approver?: Approver): ApprovalOutcome;
  reject(id: string, approver?: Approver): ApprovalOutcome;
  /** Closes a ticket that was approved and carried out. */
  markExecuted(id: string, outcome?: { result?: unknown }): ApprovalTicket | null;
  /** Newest first. */
  list(filter?: { status?: string }): ApprovalTicket[];
  get(id: string): ApprovalTicket | null;
  stats(): ApprovalStats;
  reset(): void;
  /** Null when the ledger lives in memory. */
  dir(): string | null;
}

let shared: ApprovalLedger | undefined;

/** The ledger of this machine, in the first folder that can be written. */
export function approvalLedger(): ApprovalLedger {
  shared ??= createApprovalLedger(writableFolder());
  return shared;
}

export function createApprovalLedger(folder: string | null): ApprovalLedger {
  const store = folder ? fileStore(path.join(folder, 'approvals.json')) : memoryStore();

  /** The tickets as they are now. Only when one has just expired does reading write, and it goes without where it can't. */
  function current(): ApprovalTicket[] {
    const tickets = store.read();
    if (!tickets.some(isOverdue)) return tickets;
    try {
      return store.change((stored) => {
        const swept = expire(stored);
        return [swept, swept];
      });
    } catch {
      return expire(tickets);
    }
  }

  function decide(
    id: string,
    { by = 'admin', comment = '' }: Approver,
    fields: Partial<ApprovalTicket>,
  ): ApprovalOutcome {
    return store.change((stored): [ApprovalTicket[], ApprovalOutcome] => {
      const tickets = expire(stored);
      const at = tickets.findIndex((ticket) => ticket.id === id);
      const ticket = tickets[at];
      if (!ticket) return [tickets, { ok: false, reason: 'not_found' }];
      const { status } = ticket;
      if (status !== 'pending') return [tickets, { ok: false, reason: `not_pending:${status}`, record: ticket }];
      const record = { ...ticket, ...fields, approvedBy: by, comment };
      return [tickets.with(at, record), { ok: true, record }];
    });
  }

  return {
    create(operation) {
      const ticket = ticketOf(operation);
      return store.change((tickets) => [[...expire(tickets), ticket], ticket]);
    },
    approve: (id, approver = {}) => decide(id, approver, { status: 'approved', approvedAt: now() }),
    reject: (id, approver = {}) => decide(id, approver, { status: 'rejected', rejectedAt: now() }),
    markExecuted: (id, { result = null } = {}) =>
      store.change((tickets) => {
        const at = tickets.findIndex((ticket) => ticket.id === id);
        if (at < 0) return [tickets, null];
        const ticket: ApprovalTicket = { ...tickets[at]!, status: 'executed', executedAt: now(), result };
        return [tickets.with(at, ticket), ticket];
      }),
    list({ status } = {}) {
      const tickets = current().filter((ticket) => !status || ticket.status === status);
      return tickets.reverse().sort((a, b) => Date.parse(b.createdAt) - Date.parse(a.createdAt));
    },
    get: (id) => current().find((ticket) => ticket.id === id) ?? null,
    stats() {
      const tickets = current();
      const byStatus: ApprovalStats['byStatus'] = {};
      for (const { status } of tickets) byStatus[status] = (byStatus[status] ?? 0) + 1;
      const storage = folder ? 'file' : 'memory';
      return { total: tickets.length, byStatus, ttlMin: lifetimeMinutes(), storage, dir: folder };
    },
    reset: () => store.change(() => [[], undefined]),
    dir: () => folder,
  };
}

function ticketOf(operation: HeldOperation): ApprovalTicket {
  const { appId, capabilityId, deviceCode = null, params = {}, actor = null, matchedGrantId = null } = operation;
  const createdAt = new Date();
  return {
    id: newId('ap_', 4),
    appId,
    capabilityId,
    deviceCode,
    params,
    actor,
    matchedGrantId,
    status: 'pending',
    createdAt: createdAt.toISOString(),
    expiresAt: new Date(createdAt.getTime() + lifetimeMinutes() * 60_000).toISOString(),
    approvedBy: null,
    comment: null,
    executedAt: null,
  };
}

/** How long a ticket waits for its approver. */
function lifetimeMinutes(): number {
  const minutes = Number(process.env.APPROVAL_TTL_MIN);
  return minutes > 0 && Number.isFinite(minutes) ? minutes : 30;
}

/** An end that cannot be read has passed. */
function isOverdue({ status, expiresAt }: ApprovalTicket): boolean {
  return status === 'pending' && !(Date.parse(expiresAt) >= Date.now());
}

/** Gives the same list when nothing has expired. */
function expire(tickets: ApprovalTicket[]): ApprovalTicket[] {
  if (!tickets.some(isOverdue)) return tickets;
  return tickets.map((ticket) => (isOverdue(ticket) ? { ...ticket, status: 'expired', expiredAt: now() } : ticket));
}

interface TicketStore {
  read(): ApprovalTicket[];
  /** Replaces the tickets by those that `edit` gives, and hands on its answer. The same list means no change. */
  change<T>(edit: (tickets: ApprovalTicket[]) => [ApprovalTicket[], T]): T;
}

const ticketsIn = (found: unknown = {}): { approvals: ApprovalTicket[] } | null =>
  isRecord(found) ? { approvals: recordsIn(found.approvals) as unknown as ApprovalTicket[] } : null;

function fileStore(file: string): TicketStore {
  const store = documentStore(file, ticketsIn, { damaged: 'set-aside', shared: true });
  return {
    read: () => store.read().approvals,
    change: (edit) =>
      store.changeNow((document) => {
        const [after, answer] = edit(document.approvals);
        document.approvals = after;
        return answer;
      }),
  };
}

function memoryStore(): TicketStore {
  let tickets: ApprovalTicket[] = [];
  return {
    read: () => tickets,
    change(edit) {
      const [after, answer] = edit(tickets);
      tickets = after;
      return answer;
    },
  };
}

/**
 * An installed client's own folder may be read-only, so the home folder serves as well. Never the agent's workspace:
 * there the agent could approve its own writes.
 */
function writableFolder(): string | null {
  const named = process.env.APPROVAL_DIR;
  const folders = [
    named && path.resolve(named),
    installPath('var', 'approvals'),
    path.join(os.homedir(), '.davudov', 'approvals'),
  ];
  const found = folders.find((folder) => folder && isWritable(folder));
  if (!found) console.warn('[approvals] 没有可写目录，改用内存台账（重启后丢失）');
  return found || null;
}

function isWritable(folder: string): boolean {
  const probe = path.join(folder, '.write-test');
  try {
    fs.mkdirSync(folder, { recursive: true });
    fs.writeFileSync(probe, '');
    fs.rmSync(probe, { force: true }); // another process may probe at the same moment
    return true;
  } catch {
    return false;
  }
}

function now(): string {
  return new Date().toISOString();
}
