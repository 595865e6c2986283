import { Refusal } from '#common';
import type { ClientRelease } from '#contracts/releases';
import type { Objection } from '../state.ts';
import { readRelease } from '../store.ts';

/** Refuses for the first reason, and tells all of them. */
export function refuseFor(objections: Objection[]): void {
  const [first] = objections;
  if (first) throw new Refusal(first.code, first.message, objections);
}

/** The record of a version that somebody wants to change. */
export async function existing(root: string, version: string): Promise<ClientRelease> {
  const release = await readRelease(root, version);
  if (!release) throw new Refusal('not_found', `版本不存在：${version}`);
  return release;
}
