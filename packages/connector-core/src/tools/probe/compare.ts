/*
 * Matches what a base was found to serve against the routes, by a key of method and base-relative
 * path. `discoveredAt` gathers the served side from the probes and then from the service's
 * document. `compare` takes the difference both ways: served without a route is added, routed
 * without being served is dead. Probes with the prefix `origin` stay out of both and are listed
 * apart.
 */
import { isRecord } from '#common';
import type { Connector } from '../../connector.ts';
import { joinUrl, toBaseRelative } from '../../registry.ts';
import type { ApiDocument, ProbeResult } from './knock.ts';
import type { Target } from './target.ts';

interface Operation {
  method: string;
  path: string;
}

interface Discovered extends Operation {
  /** 0 when the service's own description names it. */
  status: number;
  source: 'probe' | 'openapi';
}

interface Dead extends Operation {
  capabilityId: string;
  reason: string;
  error?: string;
}

export interface ProbeReport {
  base: string;
  origin: string;
  endpoints: { matched: string[]; perspective: string[] };
  probe: {
    total: number;
    /**
     * The number of distinct operations discovered: it includes those named only by the document
     * and leaves out `origin` probes, so the counts need not sum to `total`.
     */
    present: number;
    absent: number;
    unreachable: number;
    skipped: number;
    elapsedMs: number;
    openapi: string | null;
  };
  /** Served, but no route leads there. */
  added: Discovered[];
  /** A route leads there, but nobody serves it. */
  dead: Dead[];
  unmappedCapabilities: { id: string; title?: string; access?: string }[];
  otherPrefixes: (Operation & { status: number })[];
  skipped: (Operation & { note: string })[];
}

const DOCUMENT_METHODS = ['get', 'post', 'put', 'delete', 'patch'];
/**
 * Keys are compared as plain text, such as `GET /a`, so the case of the method and the spelling of
 * the path have to agree on both sides.
 */
const keyOf = ({ method, path }: Operation) => `${method} ${path}`;

/** What a base serves against what the routes say of it. */
export function compare(
  connector: Connector,
  target: Target,
  results: ProbeResult[],
  document: ApiDocument | null,
  startedAt: number,
): ProbeReport {
  const discovered = discoveredAt(target, results, document);
  // Routes with the same method and path share one key; the last of them stands, and its
  // capability is the one named if the key is dead.
  const expected = new Map(target.routes.map((route) => [keyOf(route), route]));
  const inState = (state: ProbeResult['state']) => results.filter((result) => result.state === state);
  const skipped = inState('skipped');
  // A skipped path is unknown, not absent. Without this set, a write route that was not probed and
  // not in the document would be reported as dead.
  const untested = new Set(skipped.filter(({ prefix }) => prefix === 'base').map(keyOf));
  const dead = [...expected].filter(([key]) => !discovered.has(key) && !untested.has(key));
  return {
    base: target.base,
    origin: target.origin,
    endpoints: { matched: target.matched.map(({ id }) => id), perspective: target.perspective },
    probe: {
      total: results.length,
      present: discovered.size,
      absent: inState('absent').length,
      unreachable: inState('unreachable').length,
      skipped: skipped.length,
      elapsedMs: Date.now() - startedAt,
      openapi: document?.url ?? null,
    },
    added: [...discovered].filter(([key]) => !expected.has(key)).map(([, operation]) => operation),
    dead: dead.map(([, { method, path, capabilityId }]) => {
      return { method, path, capabilityId, ...whyDead({ method, path }, target.base, results) };
    }),
    unmappedCapabilities: connector.unmapped().map(({ id, title, access }) => ({ id, title, access })),
    otherPrefixes: inState('present')
      .filter(({ prefix }) => prefix === 'origin')
      .map(({ method, path, status = 0 }) => ({ method, path, status })),
    skipped: skipped.map(({ method, path, note }) => ({ method, path, note })),
  };
}

function discoveredAt(
  { base, origin }: Target,
  results: ProbeResult[],
  document: ApiDocument | null,
): Map<string, Discovered> {
  const found = new Map<string, Discovered>();
  for (const { method, url, status = 0, state, prefix } of results) {
    // Only a served path below the base can match a route, so the rest is passed over.
    if (state !== 'present' || prefix !== 'base') continue;
    const path = toBaseRelative(url, base);
    found.set(keyOf({ method, path }), { method, path, status, source: 'probe' });
  }
  for (const operation of operationsOf(document)) {
    const { method } = operation;
    // Document paths are joined to the origin and then made relative to the base, so that their
    // keys can meet those of the routes.
    const path = toBaseRelative(joinUrl(origin, operation.path), base);
    const key = keyOf({ method, path });
    // A probe's entry is kept, because it carries a real HTTP status where the document has only
    // 0.
    if (!found.has(key)) found.set(key, { method, path, status: 0, source: 'openapi' });
  }
  return found;
}

function operationsOf(document: ApiDocument | null): Operation[] {
  // No document gives no operations. Other members of a path are ignored: `get`, `post` and
  // `parameters` under one path give two operations.
  return Object.entries(document?.paths ?? {}).flatMap(([path, member]) => {
    const methods = DOCUMENT_METHODS.filter((method) => isRecord(member) && Object.hasOwn(member, method));
    return methods.map((method) => ({ method: method.toUpperCase(), path }));
  });
}

/**
 * A route whose path is not in the probe table gives `probe_table_miss`; a reply gives its status,
 * such as `HTTP 404`; a probe without a reply gives `unreachable` and its error.
 */
function whyDead({ method, path }: Operation, base: string, results: ProbeResult[]): Pick<Dead, 'reason' | 'error'> {
  const probe = results.find((result) => result.method === method && toBaseRelative(result.url, base) === path);
  if (!probe) return { reason: 'probe_table_miss' };
  return probe.ok ? { reason: `HTTP ${probe.status}` } : { reason: 'unreachable', error: probe.error };
}
