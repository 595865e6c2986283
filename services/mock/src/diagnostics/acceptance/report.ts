/*
 * Builds the acceptance report from what lies on this machine: the audit log, the usage log, the
 * accounts and the app folders of the workspace. One start time, worked out from the days asked
 * for, bounds both the calls and the requests, while accounts and apps are listed as they stand
 * now. The call counts stay in maps up to the output, so that the order of first appearance
 * survives; acceptanceJson exists to write them out in that order.
 */
import fs from 'node:fs';
import path from 'node:path';
import { breather, eachLine, isRecord, readJson, textOf } from '#common';
import type { AuditEntry } from '#contracts/audit';
import type { AcceptanceApp, AcceptanceReport } from '#contracts/diagnostics';
import { readWorkspaceDir } from '#profile';
import { readMode, readUsers, roleOf } from '../../accounts/files.ts';
import { getAuditLog } from '../../plane/audit-log.ts';
import { turnsSince } from '../usage-log.ts';
import { buildInfo } from '../version.ts';
import { lastDays } from '../window.ts';

/** What ran on this machine, who used it and whether anything got out of hand, for the owner's acceptance meeting. */
export async function acceptanceReport(askedDays?: string): Promise<AcceptanceReport> {
  const { days, since } = lastDays(askedDays, 7);
  const workspace = readWorkspaceDir();
  const turns = turnsSince(since);
  // Accounts are reduced to name and role, so password data stays out of the report. A request
  // counts as failed when its ok is exactly false, not when the field is missing.
  return {
    generatedAt: new Date().toISOString(),
    window: { days, since: new Date(since).toISOString() },
    version: buildInfo().version || '0.0.0',
    workspace,
    mode: readMode(),
    users: readUsers().map((user) => ({ username: user.username, role: roleOf(user) })),
    capability: await countCalls(since),
    usage: { requests: turns.length, failures: turns.filter(({ ok }) => ok === false).length },
    apps: listApps(path.join(workspace, 'apps')),
  };
}

async function countCalls(since: number): Promise<AcceptanceReport['capability']> {
  const byOutcome = new Map<string, number>();
  const byCapability = new Map<string, number>();
  const byActor = new Map<string, number>();
  const pause = breather();
  for (const entry of eachLine<AuditEntry>(getAuditLog().file)) {
    await pause();
    // Older entries are skipped rather than ending the loop, so the log need not be in order of
    // time.
    if (timeOf(entry) < since) continue;
    count(byOutcome, textOf(entry.outcome));
    count(byCapability, textOf(entry.capabilityId));
    count(byActor, textOf(entry.actor) || '（未登录）');
  }
  // Each entry in the window adds one to a single outcome, so the sum of the outcomes is the
  // number of calls.
  const total = byOutcome.values().reduce((sum, calls) => sum + calls, 0);
  const success = byOutcome.get('success') ?? 0;
  // A text with one decimal: 2 of 3 gives 66.7. Without calls a dash stands in for 0 divided by 0.
  const rate = total ? ((success / total) * 100).toFixed(1) : '—';
  return { total, success, rate, byOutcome, byCapability, byActor };
}

function timeOf({ tsMs, ts }: AuditEntry): number {
  // A usable number in tsMs wins over the text in ts. If neither can be read the time is 0, which
  // puts the entry before the window.
  return (typeof tsMs === 'number' && tsMs) || Date.parse(ts) || 0;
}

function count(calls: Map<string, number>, key: string): void {
  calls.set(key, (calls.get(key) ?? 0) + 1);
}

function listApps(folder: string): AcceptanceApp[] {
  if (!fs.existsSync(folder)) return [];
  // Symbolic links do not count as directories here, so a linked app folder is not listed.
  const entries = fs.readdirSync(folder, { withFileTypes: true }).filter((entry) => entry.isDirectory());
  // Type and title fall back to web and the folder name when the manifest does not give them. A
  // folder that vanishes between listing and stat gets 0 as its time.
  return entries.map(({ name }) => {
    const manifest = readJson<Record<string, unknown>>(path.join(folder, name, 'app.json'), {}, isRecord);
    return {
      name,
      type: textOf(manifest.type) || 'web',
      title: textOf(manifest.name) || name,
      capabilities: textsOf(manifest.capabilities),
      devices: textsOf(manifest.devices),
      updatedAt: fs.statSync(path.join(folder, name), { throwIfNoEntry: false })?.mtimeMs ?? 0,
    };
  });
}

function textsOf(value: unknown): string[] {
  return Array.isArray(value) ? value.map(textOf).filter(Boolean) : [];
}

/** The report as JSON text, its counts in their order. */
export function acceptanceJson(value: unknown): string {
  // Values must not be undefined: JSON.stringify would leave such a member out, but here the word
  // itself would land in the text.
  const member = ([name, part]: [string, unknown]) => `${JSON.stringify(name)}:${acceptanceJson(part)}`;
  if (Array.isArray(value)) return `[${value.map(acceptanceJson)}]`;
  // Past this line a Map would come out as {}. Copying it into an object first would move keys
  // such as 1001 to the front. The commas come from the array being turned into text.
  if (value instanceof Map) return `{${[...value].map(member)}}`;
  return isRecord(value) ? `{${Object.entries(value).map(member)}}` : JSON.stringify(value);
}
