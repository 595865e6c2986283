import { cutUnits, isAbsent, numberOf, textOf } from '#common';
import type { Unchecked } from '#contracts/call';
import type { VmChanges, VmRecord } from '#contracts/environments';

/** The text that was given, shortened where it is too long; null when there is none. */
export function cut(value: unknown, max: number): string | null {
  return cutUnits(textOf(value), max) || null;
}

export function ownerOf(body: Unchecked<VmChanges>): Pick<VmRecord, 'ownerId' | 'ownerName' | 'ownerEmail'> {
  return { ownerId: cut(body.ownerId, 80), ownerName: cut(body.ownerName, 80), ownerEmail: cut(body.ownerEmail, 160) };
}

/** An amount of something; the usual one when none is named. */
export function sizeOf(value: unknown, usual: number): number {
  if (isAbsent(value) || value === '') return usual;
  return numberOf(value) === 0 ? usual : numberOf(value);
}
