import path from 'node:path';
import { describeError, isRecord, Refusal, readJson, serial, textOf } from '#common';
import type { CreatedApp } from '#contracts/app-work';
import type { AppManifest } from '#contracts/apps';
import { servicesConfig } from '#profile';
import { chooseAnother, claimAppId, suggestAppId } from './availability.ts';
import { appsRoot, findApp, isFolder, safeName, type WorkspaceApp } from './folders.ts';
import { appIdOf, manifestStore } from './identity.ts';
import { templatesRoot } from './list.ts';
import { buildApp, copyFolder, putAppInPlace } from './swap.ts';

/** Makes an app of the workspace from a template, under an identity that is free. */
export function createFromTemplate(template: string, named: string): Promise<CreatedApp> {
  const key = safeName(template);
  const name = safeName(named) || key;
  const source = path.join(templatesRoot(), key);
  if (!key || !isFolder(source)) throw new Refusal('template_not_found', `template_not_found: ${key}`);
  return serial('create-app', async () => {
    const wanted = appIdOf(readJson<AppManifest | null>(path.join(source, 'app.json'), null, isRecord), name);
    if (findApp(name)) {
      const message = `应用目录「${name}」已存在（appId ${wanted}），${chooseAnother(wanted)}`;
      throw new Refusal('app_id_taken', message, { appId: wanted, suggestion: suggestAppId(wanted) });
    }
    const app = { name, folder: path.join(appsRoot(), name) };
    const free = await claimAppId(wanted, app.folder);
    const { appId } = free;
    try {
      putAppInPlace(
        buildApp((fresh) => copyFolder(source, fresh)),
        app,
      );
    } catch (error) {
      throw new Refusal('copy_failed', `copy_failed: ${describeError(error)}`);
    }
    const inheritedKeyId = servicesConfig().systemKeyId || null;
    completeManifest(app, appId, inheritedKeyId);
    return {
      name,
      appId,
      path: app.folder,
      inheritedKeyId,
      marketChecked: free.marketChecked,
      warning: free.warning ?? null,
    };
  });
}

/** Fixes what templates leave open. Without the key's id the app uses the project's key all the same. */
function completeManifest(app: WorkspaceApp, appId: string, keyId: string | null): void {
  try {
    manifestStore(app).changeNow((manifest) => {
      if (!textOf(manifest.appId) && !textOf(manifest.id)) manifest.appId = appId;
      if (keyId && !textOf(manifest.dataKeyId)) manifest.dataKeyId = keyId;
    });
  } catch {
    // An app without them still works; its identity then comes from the name of its folder.
  }
}
