import type { Adoption, AppListItem, AppStatusView, RevisionIndex } from '#contracts/apps';
import type { Reply } from '#kit';
import { askGateway, gateway, path } from './gateway.ts';

/** The gateway asks the market about the app, and waits for it. */
const STATUS_MS = 30_000;

/** The apps of the workspace, by the names of their folders. */
export function loadApps(): Promise<Reply<{ apps: AppListItem[] }>> {
  return askGateway('/apps');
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

/** Deletes an app that was never adopted. */
export function deleteApp(name: string): Promise<Reply<unknown>> {
  return askGateway(path`/apps/${name}`, { method: 'DELETE' });
}
