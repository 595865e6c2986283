/*
 * Sets what an app has called against what it was granted. Without an active grant the report is
 * empty and the log is not read. Otherwise each entry is counted under its system, device type and
 * data domain, and the finished nodes are then checked against the scopes of all grants together.
 */
import type { AuditLog } from '#audit';
import type { AuditEntry } from '#contracts/audit';
import type { AppDataUsage } from '#contracts/capability';
import { activeGrants, CAPABILITY_DOMAINS, resolveDevice, scopeCoverage } from '#dataauth';

/**
 * Older entries are left out, so all counts in the report cover at most this many.
 */
const ENTRIES = 500;

type UsedNode = AppDataUsage['nodes'][number];

/** Which of its granted data an app has called, by the newest entries of the audit log. */
export async function dataUsage(appId: string, audit: AuditLog): Promise<AppDataUsage> {
  const grants = await activeGrants(appId);
  if (grants.length === 0) {
    return { appId, nodes: [], calls: 0, denied: 0, lastUsedAt: null, note: '该应用还没有有效授权' };
  }
  const scopes = grants.flatMap((grant) => grant.dataScopes ?? []);
  const isGranted = ({ system, deviceType, dataDomain }: UsedNode) =>
    scopeCoverage(scopes, [{ system, deviceType, dataDomains: [dataDomain] }]).ok;
  const entries = audit.query({ appId, limit: ENTRIES });
  const nodes = new Map<string, UsedNode>();
  for (const entry of entries) countEntry(nodes, entry);
  // The totals count entries, the nodes count domains: one successful call that touches two
  // domains adds 1 to calls and 1 to each of two nodes. lastUsedAt takes the first entry, whatever
  // its outcome.
  return {
    appId,
    nodes: [...nodes.values()].map((node) => ({ ...node, granted: isGranted(node) })).sort((a, b) => b.calls - a.calls),
    calls: entries.filter(({ outcome }) => outcome === 'success').length,
    denied: entries.filter(({ outcome }) => outcome === 'denied').length,
    lastUsedAt: entries[0]?.ts ?? null,
    grantCount: grants.length,
  };
}

/** An entry counts for each data domain that its capability touches; some touch none. */
function countEntry(nodes: Map<string, UsedNode>, { capabilityId, deviceCode, outcome }: AuditEntry): void {
  // Entries whose device cannot be resolved are gathered under the asterisks.
  const { system, deviceType } = resolveDevice(deviceCode) ?? { system: '*', deviceType: '*' };
  const domains = CAPABILITY_DOMAINS[capabilityId ?? ''] ?? [];
  for (const dataDomain of domains) {
    const key = [system, deviceType, dataDomain].join('|');
    // granted is a placeholder here; dataUsage sets it once everything is counted.
    const node = nodes.get(key) ?? { system, deviceType, dataDomain, calls: 0, denied: 0, granted: false };
    if (outcome === 'success') node.calls++;
    if (outcome === 'denied') node.denied++;
    nodes.set(key, node);
  }
}
