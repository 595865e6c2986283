/** Browser storage that never throws: where it is blocked or full, values are simply not kept. */
export interface Store {
  get(key: string): string | null;
  /** False when the value could not be kept. */
  set(key: string, value: string): boolean;
  remove(key: string): void;
  /** A value kept by `setJson`; null when there is none or it is damaged. */
  getJson<T>(key: string): T | null;
  setJson(key: string, value: unknown): boolean;
  /** All keys that begin with a text. */
  keys(prefix: string): string[];
}

/** Shared by every page of this origin. */
export const store = guarded(() => localStorage);

/** This tab's own; gone when it is closed. */
export const tabStore = guarded(() => sessionStorage);

function guarded(storage: () => Storage): Store {
  const attempt = <T>(use: (storage: Storage) => T, otherwise: T): T => {
    try {
      return use(storage());
    } catch {
      return otherwise;
    }
  };
  const set = (key: string, value: string) =>
    attempt((s) => {
      s.setItem(key, value);
      return true;
    }, false);
  return {
    get: (key) => attempt((s) => s.getItem(key), null),
    set,
    remove: (key) => attempt((s) => s.removeItem(key), undefined),
    getJson: (key) => attempt((s) => JSON.parse(s.getItem(key) ?? 'null'), null),
    setJson: (key, value) => set(key, JSON.stringify(value)),
    keys: (prefix) => attempt((s) => Object.keys(s).filter((key) => key.startsWith(prefix)), []),
  };
}
