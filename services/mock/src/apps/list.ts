/*
 * Describes the workspace's apps and the templates from what lies on disk at the moment of the
 * call. Each app's item joins its manifest, adoption, revisions and files. A missing manifest
 * leads to fallbacks, and files that can't be read to an empty list or a zero, so the app is still
 * listed.
 */
import fs from 'node:fs';
import path from 'node:path';
import { installPath, isRecord, readJson, textOf } from '#common';
import type { AppList, AppTemplate } from '#contracts/app-work';
import type { AppListItem } from '#contracts/apps';
import { readWorkspaceDir, servicesConfig } from '#profile';
import { type AppFile, foldersIn, listApps, listFiles, type WorkspaceApp } from './folders.ts';
import { identityOf, readAdoption, readManifest } from './identity.ts';
import { readRevisions } from './revisions.ts';

/** Every app of the workspace. */
export function appList(): AppList {
  // `startedAt` is the clock less the uptime: after 90 seconds of running it lies 90000 ms back.
  // The app changed last comes first.
  return {
    workspace: readWorkspaceDir(),
    startedAt: Math.round(Date.now() - process.uptime() * 1000),
    apps: listApps()
      .map(describeApp)
      .sort((a, b) => b.updatedAt - a.updatedAt),
  };
}

function describeApp(app: WorkspaceApp): AppListItem {
  const manifest = readManifest(app);
  const files = filesIn(app);
  // The manifest decides; without its word the first HTML file in listing order does, and without
  // one the entry is null.
  const entry = textOf(manifest?.entry) || files.find(({ rel }) => /\.html?$/i.test(rel))?.rel || null;
  const adoption = readAdoption(app);
  const { latest, revisions } = readRevisions(app);
  // An app's own key goes before the shared one, and `dataKeySource` tells which of them applies.
  const own = textOf(manifest?.dataKeyId);
  const shared = servicesConfig().systemKeyId;
  return {
    name: app.name,
    appId: identityOf(app).appId,
    manifest,
    dataKeyId: own || shared || null,
    dataKeySource: own ? 'app' : shared ? 'system' : null,
    entry,
    files: files.length,
    sizeKB: Math.round(files.reduce((sum, { size }) => sum + size, 0) / 1024),
    type: textOf(manifest?.type) || (/\.ets$/i.test(entry ?? '') ? 'arkts' : 'web'),
    updatedAt: changedAt([app.folder, ...files.map(({ rel }) => path.join(app.folder, rel))]),
    hasManifest: manifest !== null,
    adopted: adoption && { version: adoption.version ?? null, rev: adoption.rev ?? null, at: adoption.at ?? null },
    latestRev: latest,
    revisions: revisions.length,
  };
}

/** One app that can't be read must not hide all others. */
function filesIn({ folder }: WorkspaceApp): AppFile[] {
  try {
    return listFiles(folder);
  } catch {
    return [];
  }
}

/**
 * The folder itself counts too: deleting a file directly in it changes the folder's time but that
 * of no remaining file.
 */
function changedAt(places: string[]): number {
  try {
    return places.reduce((latest, place) => Math.max(latest, fs.statSync(place).mtimeMs), 0);
  } catch {
    // A file may vanish after it was listed. Zero then sorts the app to the end.
    return 0;
  }
}

export const templatesRoot = () => installPath('templates', 'apps');

/** The templates that apps begin as, each with what its `app.json` says. */
export function templateList(): AppTemplate[] {
  // A template without a readable `app.json` is listed with its key alone.
  return foldersIn(templatesRoot()).map((key) => ({
    key,
    ...readJson<Record<string, unknown>>(path.join(templatesRoot(), key, 'app.json'), {}, isRecord),
  }));
}
