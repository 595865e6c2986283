import fs from 'node:fs';
import path from 'node:path';
import { sha256 } from '#common';
import type { AppManifest } from '#contracts/apps';
import { findApp, type WorkspaceApp } from '../folders.ts';
import { identityOf, readManifest } from '../identity.ts';

/** What an upgrade needs to know of the app that stands in the workspace. */
export interface LocalApp extends WorkspaceApp {
  appId: string;
  version: string;
  /** The user has taken it on: they make its versions themselves. */
  adopted: boolean;
  manifest: AppManifest | null;
  /** By which a rollback shows that it restored exactly the earlier state. */
  manifestSha256: string | null;
}

export function readLocalApp(name: string): LocalApp | null {
  const app = findApp(name);
  return app && localFacts(app);
}

export function localFacts(app: WorkspaceApp): LocalApp {
  const { appId, version, adopted } = identityOf(app);
  const file = path.join(app.folder, 'app.json');
  return {
    ...app,
    appId,
    version: version || '0.0.0',
    adopted,
    manifest: readManifest(app),
    manifestSha256: fs.existsSync(file) ? sha256(fs.readFileSync(file)) : null,
  };
}
