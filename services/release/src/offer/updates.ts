import type { ClientRelease, ReleasePublicView, UpdateCheck } from '#contracts/releases';
import { compareVersion, currentRelease, ledgerChanges } from '../store.ts';

/** What everybody may see of a release. */
export function publicView(release: ClientRelease): ReleasePublicView {
  const { version, base, platform, status, file, size, sha256, signature } = release;
  return {
    version,
    base,
    platform,
    status,
    file,
    storage: release.storage ?? 'local',
    downloadKey: artifactKeyOf(release),
    size,
    sha256,
    signature,
    signatureB64: release.signatureB64 ?? '',
    signedBy: release.signedBy ?? '',
    build: release.build ?? {},
    notes: release.notes ?? '',
    changelog: release.changelog ?? [],
    requirements: release.requirements ?? {},
    mandatory: Boolean(release.mandatory),
    minFrom: release.minFrom ?? '0.0.0',
    publishedAt: release.publishedAt ?? null,
    downloads: release.downloads ?? 0,
  };
}

/** Where an installer lies below a download address. In the object storage a build's line never changes its folder. */
export function artifactKeyOf({ storage, version, base, file }: ClientRelease): string {
  return `${storage === 'r2' ? (base ?? version) : version}/${file}`;
}

/** For how long a look at the ledger holds when somebody else has changed its files. */
const TRUST_MS = 250;

interface Known {
  changes: number;
  readAt: number;
  latest: Map<string, ReleasePublicView | null>;
}

/** Answers clients that ask for updates. All of them ask, so the ledger isn't read anew for each. */
export function updateChecks(root: string): (platform: string, current: string) => Promise<UpdateCheck> {
  let known: Known | null = null;

  async function latestFor(platform: string): Promise<ReleasePublicView | null> {
    const now = Date.now();
    if (known?.changes !== ledgerChanges() || now - known.readAt > TRUST_MS) {
      known = { changes: ledgerChanges(), readAt: now, latest: new Map() };
    }
    const { latest } = known;
    const found = latest.get(platform);
    if (found !== undefined) return found;
    const release = await currentRelease(root, platform);
    const view = release && publicView(release);
    latest.set(platform, view);
    return view;
  }

  return async (platform, current) => {
    const latest = await latestFor(platform);
    return { updateAvailable: latest !== null && compareVersion(latest.version, current) > 0, current, latest };
  };
}
