import { store } from '#kit';

const KEY = 'release.actor';

let name = store.get(KEY) ?? '';

/** The person at the console, as the audit trail names it; empty while nobody has said so. */
export const operator = {
  get name() {
    return name;
  },
  /** What the service notes. */
  get actor() {
    return name || 'unknown';
  },
  /** `account` is what the next visit begins with where no name was given. */
  set(given: string, account = '') {
    name = given;
    if (given || account) store.set(KEY, given || account);
  },
};
