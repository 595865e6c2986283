import * as calls from '#contracts/connector-health';
import { askGateway } from '../gateway.ts';

/** Each connector has ten seconds to reach its upstream. */
const PROBE_MS = 20_000;

export const connectorsHealth = () => askGateway(calls.connectorHealth, {}, {}, { timeoutMs: PROBE_MS });
export const connectorHealth = (id: string) => askGateway(calls.probeConnector, { id }, {}, { timeoutMs: PROBE_MS });
