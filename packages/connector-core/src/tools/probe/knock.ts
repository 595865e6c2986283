/*
 * Asks a base which of the known paths it serves, and its origin for a description of itself.
 * Several workers draw rows from one iterator; a row is skipped or sent through `knock`, which
 * classes the reply by its status. `findDocument` tries its candidates in turn and stops at the
 * first usable one. Redirects are not followed, so a 3xx counts as the path's own reply.
 */
import { fetchJson, isRecord } from '#common';
import { OPENAPI_CANDIDATES, PROBE_PATHS, type ProbePath } from '../../probe-table.ts';
import { joinUrl } from '../../registry.ts';
import type { ProbeOptions } from './options.ts';
import type { Target } from './target.ts';

export interface ProbeResult extends Required<ProbePath> {
  url: string;
  state: 'present' | 'absent' | 'unreachable' | 'skipped';
  /** An HTTP reply came, whatever it said. */
  ok?: boolean;
  status?: number;
  ms?: number;
  text?: string;
  error?: string;
}

type Knocking = Pick<ProbeOptions, 'timeoutMs' | 'concurrency' | 'includeWrites'>;

/** These say that nobody serves the path. A 401 or 403 proves that somebody does, behind a gate. */
const NOT_SERVED = [404, 405, 501];

/** Knocks on every known path; the results keep the order of the table. */
export async function probePaths({ base, origin, headers }: Target, options: Knocking): Promise<ProbeResult[]> {
  const results: ProbeResult[] = [];
  // The workers have to share this one iterator: it hands out a row once, however their requests
  // overlap. An iterator for each worker would repeat the whole table.
  const rows = PROBE_PATHS.entries();
  const worker = async () => {
    for (const [place, row] of rows) {
      const { prefix = 'base', ...path } = row;
      const url = joinUrl(prefix === 'origin' ? origin : base, row.path);
      const skip = row.kind === 'write' && !options.includeWrites;
      const found = skip ? { state: 'skipped' as const } : await knock(row.method, url, headers, options.timeoutMs);
      // Stored by place and not pushed, since replies can finish in another order than they were
      // sent.
      results[place] = { ...path, prefix, url, ...found };
    }
  };
  // A concurrency of 6 starts six workers; one that finds no rows left simply ends.
  await Promise.all(Array.from({ length: options.concurrency }, worker));
  return results;
}

async function knock(method: string, url: string, headers: Record<string, string>, timeoutMs: number) {
  const startedAt = Date.now();
  const body = method === 'POST' ? Buffer.from('{}') : undefined;
  const reply = await fetchJson(url, { method, headers, body, timeoutMs, redirect: 'manual' });
  const { status, text } = reply;
  const ms = Date.now() - startedAt;
  // Status 0 is taken as no HTTP reply. Any other status sets `ok`: 500 is present, 404 absent.
  if (status === 0) return { ok: false, status, ms, error: reply.detail, state: 'unreachable' as const };
  return {
    ok: true,
    status,
    ms,
    text,
    state: NOT_SERVED.includes(status) ? ('absent' as const) : ('present' as const),
  };
}

export interface ApiDocument {
  url: string;
  paths: Record<string, unknown>;
}

/** The description that a service gives of itself, where it has one. */
export async function findDocument({ origin, headers }: Target, timeoutMs: number): Promise<ApiDocument | null> {
  for (const path of OPENAPI_CANDIDATES) {
    const url = joinUrl(origin, path);
    const { status, json } = await fetchJson(url, { headers, timeoutMs, redirect: 'manual' });
    // JSON without a `paths` object is passed over, and the next candidate is tried.
    if (status > 0 && status < 400 && isRecord(json) && isRecord(json.paths)) return { url, paths: json.paths };
  }
  return null;
}
