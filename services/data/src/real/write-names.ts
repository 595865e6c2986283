import { setTimeout as wait } from 'node:timers/promises';
import { textOf } from '#common';
import type { ApprovalTicket } from '#contracts/capability';
import type { HeldWrite, WriteNames } from '#contracts/data-service';
import { knownDevice } from './devices.ts';
import { inParallel } from './engine.ts';

/** Whoever decides waits for names no longer than this: the codes say the same. */
const PATIENCE_MS = 2000;

/** Adds to writes that wait how people call their device, its property and the value, as far as the engine says so soon. */
export async function withNames(tickets: ApprovalTicket[]): Promise<HeldWrite[]> {
  const shown: HeldWrite[] = [...tickets];
  const named = inParallel(tickets, 4, async (ticket, index) => {
    const names = ticket.status === 'pending' && (await namesOf(ticket).catch(() => null));
    if (names) shown[index] = { ...ticket, names };
  });
  await Promise.race([named, wait(PATIENCE_MS, undefined, { ref: false })]);
  return [...shown]; // what comes later changes nothing any more
}

async function namesOf({ deviceCode, params }: ApprovalTicket): Promise<WriteNames | null> {
  const device = deviceCode ? await knownDevice(deviceCode) : null;
  if (!device) return null;
  const property = device.properties.find(({ code }) => code === params.code);
  const meaning = property?.enumItems.find(({ value }) => String(value) === String(params.value));
  const value = textOf(meaning?.name) || [params.value, property?.unit].filter((part) => part !== undefined).join(' ');
  return { device: device.name, property: property?.name ?? '', value: property ? value : '' };
}
