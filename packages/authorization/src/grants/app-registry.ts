/*
 * Keeps app registrations in memory by id and answers whether an app's status lets it call.
 * Whatever is stored has passed through normalizeApp and is frozen, so a change replaces the entry
 * instead of editing it. The optional callback runs after the map has changed, which lets an owner
 * save the new state.
 */
import { isAbsent, isRecord } from '#common';
import { APP_STATUSES, type AppRegistration } from '#contracts/authorization';
import { AuthorizationConfigError } from '../fault.ts';
import { oneOf, plainText, shown } from '../values.ts';
import { textList } from './grant.ts';

/** Which apps may call at all. */
export class AppRegistry {
  readonly #apps = new Map<string, AppRegistration>();
  readonly #onChange: (() => void) | undefined;

  constructor(apps: readonly unknown[] = [], onChange?: () => void) {
    // The callback is assigned after this loop, so the initial apps are not reported as changes.
    for (const app of apps) this.register(app);
    this.#onChange = onChange;
  }

  /** Adds an app or replaces the one of the same id. */
  register(raw: unknown, { silent = false } = {}): AppRegistration {
    const app = normalizeApp(raw);
    this.#apps.set(app.appId, app);
    if (!silent) this.#onChange?.();
    return app;
  }

  get(appId: unknown): AppRegistration | undefined {
    return this.#apps.get(plainText(appId));
  }

  isAuthorized(appId: unknown): boolean {
    return isAuthorizedStatus(this.get(appId)?.status);
  }

  revoke(appId: unknown): AppRegistration {
    const app = this.get(appId);
    if (!app) throw new AuthorizationConfigError(`应用 '${shown(appId)}' 未登记，无法吊销`);
    // Going through register checks the entry again and fires the callback. The app stays listed
    // as delisted, whereas remove drops it.
    return this.register({ ...app, status: 'delisted' });
  }

  remove(appId: unknown): boolean {
    const removed = this.#apps.delete(plainText(appId));
    if (removed) this.#onChange?.();
    return removed;
  }

  list(): AppRegistration[] {
    return [...this.#apps.values()];
  }

  get size(): number {
    return this.#apps.size;
  }

  toJSON(): AppRegistration[] {
    return this.list();
  }
}

export function isAuthorizedStatus(status: unknown): boolean {
  return status === 'approved' || status === 'listed';
}

function normalizeApp(raw: unknown): AppRegistration {
  if (!isRecord(raw)) throw new AuthorizationConfigError('应用登记项必须是对象');
  const appId = plainText(raw.appId);
  if (!appId) throw new AuthorizationConfigError('应用登记项缺少 appId');
  const status = oneOf(raw.status ?? 'approved', APP_STATUSES, `应用 '${appId}' 的 status`);
  // The freeze is shallow, which is why the capability list is frozen on its own.
  return Object.freeze({
    appId,
    name: isAbsent(raw.name) ? appId : shown(raw.name),
    status,
    publisher: raw.publisher ?? null,
    version: raw.version ?? null,
    requestedCapabilities: Object.freeze(textList(raw.requestedCapabilities)),
  });
}
