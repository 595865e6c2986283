import type { AppList, AppTemplate, CreatedApp, Rollback, UpdateCheck, Upgrade } from '#contracts/app-work';
import type { Adoption, AppStatusView, RevisionIndex } from '#contracts/apps';
import type { Reply } from '#kit';
import { askGateway, gateway, path } from '../gateway.ts';
import { askRaw, type RawReply } from '../raw.ts';

/** The gateway asks the market about the app, and waits for it. */
const STATUS_MS = 30_000;
/** Packages can be large and lines slow; the gateway itself ends what has come to a stand. */
const PACKAGE_MS = 600_000;

/** The apps of the workspace, by the names of their folders. */
export function loadApps(signal?: AbortSignal): Promise<Reply<AppList>> {
  return askGateway('/apps', { signal });
}

/** Of which apps the market has another version than this client. */
export function appUpdates(signal?: AbortSignal): Promise<Reply<UpdateCheck>> {
  return askGateway('/apps/updates', { timeoutMs: STATUS_MS, signal });
}

export function appTemplates(): Promise<Reply<{ templates: AppTemplate[] }>> {
  return askGateway('/apps/templates');
}

/** An identity that is taken is refused with 409, and perhaps with another one as `suggestion`. */
export function createApp(template: string, name: string): Promise<Reply<CreatedApp>> {
  return askGateway('/apps/from-template', { body: { template, name }, timeoutMs: STATUS_MS });
}

/** The first look at an app without revisions makes one. */
export function appRevisions(name: string): Promise<Reply<RevisionIndex>> {
  return askGateway(path`/apps/${name}/revisions`);
}

/** How far an app has come on its way to the market. */
export function appStatus(name: string): Promise<Reply<AppStatusView>> {
  return askGateway(path`/apps/${name}/status`, { timeoutMs: STATUS_MS });
}

/** One file of an app, to be shown or run: of a revision, or as it stands when `rev` is 0. */
export function appFileUrl(name: string, file: string, rev = 0): string {
  return gateway() + path`/apps/${name}/file?path=${file}` + (rev ? path`&rev=${rev}` : '');
}

/** The text of a file that no browser can run. */
export function appSource(name: string, file: string): Promise<RawReply> {
  return askRaw(path`/apps/${name}/file?path=${file}`);
}

export interface AdoptionForm {
  version: string;
  appId: string;
  name: string;
  category: string;
  description: string;
  /** `self`, `team` or `all`. */
  audience: string;
}

/** Makes the newest revision a version of the user's app. */
export function adoptApp(
  name: string,
  form: AdoptionForm,
): Promise<Reply<Pick<Adoption, 'appId' | 'name' | 'version' | 'rev' | 'at'>>> {
  return askGateway(path`/apps/${name}/adopt`, { body: form, timeoutMs: STATUS_MS });
}

/** Changes the name that people see. */
export function renameApp(name: string, shown: string): Promise<Reply<{ name: string; displayName: string }>> {
  return askGateway(path`/apps/${name}/rename`, { body: { name: shown } });
}

/** Deletes an app. One that was adopted goes only by force. */
export function deleteApp(name: string, force = false): Promise<Reply<unknown>> {
  return askGateway(path`/apps/${name}` + (force ? '?force=1' : ''), { method: 'DELETE' });
}

/** Installs the newest version that the market has. */
export function upgradeApp(name: string): Promise<Reply<Upgrade>> {
  return askGateway(path`/apps/${name}/upgrade`, { body: {}, timeoutMs: PACKAGE_MS });
}

/** Returns to the version before. */
export function rollBackApp(name: string): Promise<Reply<Rollback>> {
  return askGateway(path`/apps/${name}/rollback`, { body: {}, timeoutMs: STATUS_MS });
}

/** Builds the package of an app as it stands, in the workspace. */
export function packApp(name: string): Promise<Reply<{ file: string; bytes: number; sha256: string }>> {
  return askGateway(path`/apps/${name}/pack`, { body: {}, timeoutMs: PACKAGE_MS });
}

/** What the app consists of. The answer is the document itself. */
export function exportedApp(name: string): Promise<Reply<unknown>> {
  return askGateway(path`/apps/${name}/export`);
}
