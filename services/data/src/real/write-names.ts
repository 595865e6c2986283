import { setTimeout as wait } from 'node:timers/promises';
import { textOf } from '#common';
import type { ApprovalTicket } from '#contracts/capability';
import type { HeldWrite, WriteNames } from '#contracts/data-service';
import { type KnownDevice, knownDevice } from './devices.ts';
import { inParallel } from './engine.ts';

/** Whoever decides waits for names no longer than this: the codes say the same. */
const PATIENCE_MS = 2000;

/**
 * Adds to writes that wait how people call their device, its property and the value, as far as the engine says so soon.
 * It is asked once for each device, and for none once the answer is out: the list may be long, and is looked at often.
 */
export async function withNames(tickets: ApprovalTicket[]): Promise<HeldWrite[]> {
  const waiting = tickets.filter(({ status }) => status === 'pending');
  const codes = new Set(waiting.flatMap(({ deviceCode }) => deviceCode || []));
  const devices = new Map<string | null, KnownDevice>();
  let isOut = false;
  const asked = inParallel([...codes], 4, async (code) => {
    const device = isOut ? null : await knownDevice(code).catch(() => null);
    if (device) devices.set(code, device);
  });
  await Promise.race([asked, wait(PATIENCE_MS, undefined, { ref: false })]);
  isOut = true;
  return tickets.map((ticket) => {
    const device = ticket.status === 'pending' && devices.get(ticket.deviceCode);
    return device ? { ...ticket, names: namesOf(ticket, device) } : ticket;
  });
}

function namesOf({ params }: ApprovalTicket, { name, properties }: KnownDevice): WriteNames {
  const property = properties.find(({ code }) => code === params.code);
  const meaning = property?.enumItems.find(({ value }) => String(value) === String(params.value));
  const value = textOf(meaning?.name) || [params.value, property?.unit].filter((part) => part !== undefined).join(' ');
  return { device: name, property: property?.name ?? '', value: property ? value : '' };
}
