import * as calls from '#contracts/app-work';
import type { Reply } from '#kit';
import { askGateway, gateway, path } from '../gateway.ts';
import { askRaw, type RawReply } from '../raw.ts';

/** The gateway asks the market about the app, and waits for it. */
const STATUS_MS = 30_000;
/** Packages can be large and lines slow; the gateway itself ends what has come to a stand. */
const PACKAGE_MS = 600_000;

export const loadApps = (signal?: AbortSignal) => askGateway(calls.listApps, {}, null, { signal });
export const appTemplates = () => askGateway(calls.appTemplates);
export const appRevisions = (name: string) => askGateway(calls.appRevisions, { name });
export const renameApp = (name: string, shown: string) => askGateway(calls.renameApp, { name }, { name: shown });
export const deleteApp = (name: string, force = false) =>
  askGateway(calls.deleteApp, { name }, force ? { force: 1 } : {});

export const appStatus = (name: string) => askGateway(calls.appStatus, { name }, null, { timeoutMs: STATUS_MS });
export const appUpdates = (signal?: AbortSignal) =>
  askGateway(calls.appUpdates, {}, {}, { timeoutMs: STATUS_MS, signal });
export const createApp = (template: string, name: string) =>
  askGateway(calls.createApp, {}, { template, name }, { timeoutMs: STATUS_MS });
export const adoptApp = (name: string, form: calls.AdoptionForm) =>
  askGateway(calls.adoptApp, { name }, form, { timeoutMs: STATUS_MS });
export const rollBackApp = (name: string) => askGateway(calls.rollBackApp, { name }, {}, { timeoutMs: STATUS_MS });

export const upgradeApp = (name: string) => askGateway(calls.upgradeApp, { name }, {}, { timeoutMs: PACKAGE_MS });
export const packApp = (name: string) => askGateway(calls.packApp, { name }, {}, { timeoutMs: PACKAGE_MS });

/** What the app consists of. The answer is the document itself. */
export function exportedApp(name: string): Promise<Reply<unknown>> {
  return askGateway(path`/apps/${name}/export`);
}

/** One file of an app, to be shown or run: of a revision, or as it stands when `rev` is 0. */
export function appFileUrl(name: string, file: string, rev = 0): string {
  return gateway() + path`/apps/${name}/file?path=${file}` + (rev ? path`&rev=${rev}` : '');
}

/** The text of a file that no browser can run. */
export function appSource(name: string, file: string): Promise<RawReply> {
  return askRaw(path`/apps/${name}/file?path=${file}`);
}
