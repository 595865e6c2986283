import { store } from '#kit';

const KEY = 'release.actor';

let name = store.get(KEY) ?? '';
let isFromMarket = false;
let seesEnvironments = false;
const listeners: ((name: string) => void)[] = [];

function change(given: string): void {
  name = given;
  for (const tell of listeners) tell(name);
}

/** The person at the console, as the audit trail names it. */
export const operator = {
  /** Empty while nobody has said so. */
  get name() {
    return name;
  },
  /** What the service notes. */
  get actor() {
    return name || 'unknown';
  },
  /** Whoever came through the market never logged in here, and so sees this name wherever it will be noted. */
  get isFromMarket() {
    return isFromMarket;
  },
  /** As the market's account says. */
  get seesEnvironments() {
    return seesEnvironments;
  },
  /** Begins the visit of a market account. What this browser remembers may be the name of whoever was here before. */
  comeFromMarket(account: string, mayManageEnvironments: boolean) {
    isFromMarket = true;
    seesEnvironments = mayManageEnvironments;
    change(account);
  },
  /** `account` is what the next visit begins with where no name was given. */
  set(given: string, account = '') {
    change(given);
    if (!isFromMarket && (given || account)) store.set(KEY, given || account);
  },
  onChange: (listener: (name: string) => void) => void listeners.push(listener),
};
