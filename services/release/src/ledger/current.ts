import { asRecord, documentStore, isRecord } from '#common';
import type { ClientRelease } from '#contracts/releases';
import { stateFile } from './places.ts';
import { listReleases, noteChange } from './records.ts';
import { USUAL_PLATFORM } from './versions.ts';

/** Which release each platform is offered. Going back to an older one only moves this pointer. */
export interface ReleasePointer {
  current: Record<string, string>;
}

const asPointer = (found: unknown = {}): ReleasePointer | null =>
  isRecord(found) ? { current: asRecord(found.current) as ReleasePointer['current'] } : null;

const pointerOf = (root: string) => documentStore(stateFile(root), asPointer, { damaged: 'set-aside' });

export async function readState(root: string): Promise<ReleasePointer> {
  return pointerOf(root).read();
}

/** Null takes the pointer away: the highest published version is then the current one. */
export async function setCurrent(root: string, platform: string, version: string | null): Promise<void> {
  await pointerOf(root).change(({ current }) => {
    if (version === null) delete current[platform];
    else current[platform] = version;
  });
  noteChange();
}

/** `releases`: the ledger's records, from who has read them already. */
export async function currentRelease(
  root: string,
  platform = USUAL_PLATFORM,
  releases?: readonly ClientRelease[],
): Promise<ClientRelease | null> {
  const published = (releases ?? (await listReleases(root))).filter(({ status }) => status === 'published');
  const named = (await readState(root)).current[platform];
  return (
    published.find(({ version }) => version === named) ?? published.find((one) => one.platform === platform) ?? null
  );
}
