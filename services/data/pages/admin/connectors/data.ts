import {
  type ConnectorListRow,
  type ConnectorProbe,
  listConnectors,
  type ProbeResult,
  showConnector,
  testConnector,
} from '#contracts/connector-health';
import { ApiError, askData } from '../api.ts';

/** A connector as the list has it, and what its upstream said when it was asked. */
export type ConnectorRow = Omit<ConnectorListRow, 'upstream' | 'reason'> & Partial<ConnectorProbe>;

export interface ConnectorData {
  rows: readonly ConnectorRow[];
  /** When they were asked. */
  asOf: number;
  /** Set where the service lets this page see no connectors. */
  refusal: ApiError | null;
}

export interface Connectors {
  /** All connectors, each upstream asked; kept for the next who wants to know. */
  loadConnectorData: () => Promise<ConnectorData>;
  forget: () => void;
  /** Asks one upstream now. Throws when no answer came. */
  test: (id: string) => Promise<ProbeResult>;
  /** Notes what an upstream said, and counts it. */
  note: (row: ConnectorRow, probe: ProbeResult) => void;
  /** How many of a connector's probes went well since this page was opened. */
  successRate: (id: string) => string;
}

export function connectorSource(): Connectors {
  let kept: Promise<ConnectorData> | null = null;
  const attempts = new Map<string, { ok: number; total: number }>();

  function note(row: ConnectorRow, probe: ProbeResult | null | undefined): void {
    row.probe = probe;
    if (!row.configured) return;
    const { ok, total } = attempts.get(row.id) ?? { ok: 0, total: 0 };
    attempts.set(row.id, { ok: ok + (probe?.ok ? 1 : 0), total: total + 1 });
  }

  async function ask(): Promise<ConnectorData> {
    const reply = await askData(listConnectors, {}, null, { allow401: true }).catch((fault: ApiError) => {
      if (fault.refused) return fault;
      throw fault;
    });
    if (reply instanceof ApiError) return { rows: [], asOf: Date.now(), refusal: reply };
    const rows = reply.connectors.map((row): ConnectorRow => ({ ...row }));
    const refusals = await Promise.all(rows.filter(({ configured }) => configured).map(probe));
    return { rows, asOf: Date.now(), refusal: refusals.find(Boolean) ?? null };
  }

  /** Gives the refusal when this page may not ask. */
  async function probe(row: ConnectorRow): Promise<ApiError | null> {
    try {
      const found = await askData(showConnector, { id: row.id }, null, { allow401: true });
      Object.assign(row, found);
      note(row, found.probe);
      return null;
    } catch (error) {
      const fault = error as ApiError;
      row.probe = { ok: false, code: 'probe_failed', error: fault.message };
      return fault.refused ? fault : null;
    }
  }

  return {
    loadConnectorData() {
      if (kept) return kept;
      const asked = ask();
      kept = asked;
      // A list that never came is asked for again, and not taken for an empty one.
      asked.catch(() => {
        if (kept === asked) kept = null;
      });
      return asked;
    },
    forget() {
      kept = null;
    },
    async test(id) {
      const since = performance.now();
      const { ok, status, latencyMs, error } = await askData(testConnector, { id }, null, { allow401: true });
      const elapsedMs = Number.isFinite(latencyMs) ? latencyMs : Math.round(performance.now() - since);
      return { ok: ok === true, status: status ?? undefined, elapsedMs, error: error ? String(error) : undefined };
    },
    note,
    successRate(id) {
      const counted = attempts.get(id);
      return counted ? `${counted.ok}/${counted.total}` : '—';
    },
  };
}
