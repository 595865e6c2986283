import path from 'node:path';
import { anyRecord, documentStore, isRecord, readJson, textOf } from '#common';
import type { Adoption, AppManifest } from '#contracts/apps';
import type { WorkspaceApp } from './folders.ts';

/** Under which identity an app is known in the market, and which version of it this is. */
export interface AppIdentity {
  appId: string;
  /** Empty when nobody named one. */
  version: string;
  adopted: boolean;
}

/** The agent and people edit these files too. What they broke is set aside where lists of the app's files leave it out. */
const OPTIONS = { damaged: 'set-aside', hideRemains: true } as const;

const manifestFile = ({ folder }: WorkspaceApp) => path.join(folder, 'app.json');
const adoptionFile = ({ folder }: WorkspaceApp) => path.join(folder, 'adopted.json');

/** `app.json`; null when it is missing or damaged. */
export function readManifest(app: WorkspaceApp): AppManifest | null {
  return readJson<AppManifest | null>(manifestFile(app), null, isRecord);
}

export function manifestStore(app: WorkspaceApp) {
  return documentStore<AppManifest>(manifestFile(app), anyRecord, OPTIONS);
}

/** What the user has adopted; null when nothing is. A ledger of an older client may lack some fields. */
export function readAdoption(app: WorkspaceApp): Partial<Adoption> | null {
  return readJson<Partial<Adoption> | null>(adoptionFile(app), null, isRecord);
}

export function adoptionStore(app: WorkspaceApp) {
  return documentStore<Partial<Adoption>>(adoptionFile(app), anyRecord, OPTIONS);
}

/** The identity that an adoption fixed; for all others the one that they would get. */
export function identityOf(app: WorkspaceApp): AppIdentity {
  const manifest = readManifest(app);
  const adoption = readAdoption(app);
  return {
    appId: textOf(adoption?.appId) || appIdOf(manifest, app.name),
    version: textOf(adoption?.version) || textOf(manifest?.version),
    adopted: adoption !== null,
  };
}

/** The identity that an app names itself, else one made from its folder's name. */
export function appIdOf(manifest: AppManifest | null, name: string): string {
  return textOf(manifest?.appId) || textOf(manifest?.id) || slugOf(name);
}

/** Many names have no Latin letter or digit to make an identity from. */
function slugOf(name: string): string {
  const slug = name
    .toLowerCase()
    .replace(/[^a-z0-9-]+/g, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, 38);
  return slug || 'demo-app';
}
