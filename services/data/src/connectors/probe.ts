/*
 * Asks a connector's driver whether its upstream answers and, if wanted, how many devices it has,
 * turning the driver's failures into data instead of exceptions. `probeConnector` adds the last
 * heartbeat from the registry, while `testConnector` asks for health alone, of a driver handed to
 * it. Both share `askHealth`, and the driver's calls run under `inTime`.
 */
import { asRecord, describeError } from '#common';
import type { ConnectivityTest, ConnectorListRow, ConnectorProbe, ProbeResult } from '#contracts/connector-health';
import type { ConnectorDriver } from '#contracts/connectors';
import { withinTime } from '../time-limit.ts';
import { getDriver } from './drivers.ts';
import { getOne } from './registry.ts';

/** For all that one connector is asked at once. Gateways and pages give up after 15 silent seconds. */
const LIMIT_MS = 10_000;

/** Asks a connector's upstream; being configured says nothing about its health. `deep`: also how much it has. */
export async function probeConnector(
  row: ConnectorListRow,
  deep: boolean,
  limitMs = LIMIT_MS,
): Promise<ConnectorProbe> {
  const { id, name, version, configured, capabilities, upstream = null, reason = null } = row;
  const driver = configured ? getDriver(id)?.driver : null;
  // Both questions share this deadline: if health takes 7 of the 10 seconds, the catalogue gets
  // about 3. It is asked even when health has failed, with a limit that never falls below 0.
  const end = performance.now() + limitMs;
  const probe = driver ? await askHealth(driver, limitMs) : null;
  const catalog = driver && deep ? await askCatalog(driver, Math.max(0, end - performance.now())) : null;
  return { id, name, version, configured, upstream, capabilities, reason, probe, catalog, registry: heartbeatOf(id) };
}

export async function testConnector(driver: ConnectorDriver, limitMs = LIMIT_MS) {
  const health = await askHealth(driver, limitMs);
  const { ok, status = null, error = null, elapsedMs } = health;
  // Anything but a plain `true` counts as failed. `elapsedMs` is there because `askHealth` fills
  // it in on either path.
  const result: ConnectivityTest = { ok: ok === true, status, latencyMs: elapsedMs!, error };
  return result;
}

async function askHealth(driver: ConnectorDriver, limitMs: number): Promise<ProbeResult> {
  const since = performance.now();
  const elapsed = () => Math.round(performance.now() - since);
  try {
    const health: ProbeResult = asRecord(await inTime(async () => driver.health(), limitMs));
    // A driver's own timing is kept if it is a finite number; otherwise the time measured here
    // takes its place.
    return Number.isFinite(health.elapsedMs) ? health : { ...health, elapsedMs: elapsed() };
  } catch (error) {
    return { ok: false, code: 'probe_failed', error: messageOf(error), elapsedMs: elapsed() };
  }
}

async function askCatalog(driver: ConnectorDriver, limitMs: number): Promise<ConnectorProbe['catalog']> {
  try {
    const { count, online, asOf } = asRecord(await inTime(async () => driver.catalog(), limitMs));
    return { devices: count, online, asOf };
  } catch (error) {
    // The error's own code is kept here, such as `connector_timeout`; `askHealth` reports the same
    // timeout as `probe_failed`.
    const { code = null } = asRecord(error) as { code?: string };
    return { error: messageOf(error), code };
  }
}

function inTime<T>(ask: () => Promise<T>, limitMs: number): Promise<T> {
  return withinTime(ask(), limitMs, () => {
    throw Object.assign(new Error('上游没有及时答复'), { code: 'connector_timeout' });
  });
}

/** A connector may throw any record. */
export function messageOf(error: unknown): string {
  const { message } = asRecord(error);
  return typeof message === 'string' ? message : describeError(error);
}

/** What the connector's own process has reported, if there is one. */
function heartbeatOf(id: string): ConnectorProbe['registry'] {
  const found = getOne(id);
  if (!found) return null;
  // `found.health` also holds what the connector declared, such as `intervalSec`, so the reported
  // fields are picked by name.
  const { status, ageSec, limitSec, lastSeenAt } = found.health;
  return { status, ageSec, limitSec, lastSeenAt };
}
