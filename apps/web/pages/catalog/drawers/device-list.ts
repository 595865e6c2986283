import type { RealDevice } from '#contracts/catalog';
import { realDevices } from '../../data/station/devices.ts';
import { replyFault } from '../reply-fault.ts';

const FRESH_MS = 30_000;

let known: { at: number; rows: RealDevice[] } = { at: 0, rows: [] };

/** Every device, read once for several looks in a row; the reply's reason when that fails. */
export async function fetchDeviceList(): Promise<RealDevice[] | { fault: string }> {
  if (known.rows.length && Date.now() - known.at < FRESH_MS) return known.rows;
  const reply = await realDevices();
  if (!reply.ok) return { fault: replyFault(reply) };
  known = { at: Date.now(), rows: reply.data?.devices ?? [] };
  return known.rows;
}
