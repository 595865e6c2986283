import { accountStatus, refreshDataKey } from '../../data/client/accounts.ts';

const TICK_MS = 3000;
const TICKS = 41;

let waiting = 0;

/** Loads as soon as somebody is signed in and has a data key; gives up after about two minutes. */
export function startCatalogRetry(load: () => void): void {
  stopWaiting();
  let count = 0;
  const own = window.setInterval(async () => {
    count++;
    if (count === TICKS) clearInterval(own);
    const { currentUser, dataKey } = (await accountStatus()).data ?? {};
    if (waiting !== own || !currentUser) return;
    if (dataKey) load();
    else if (count % 2) void refreshDataKey();
  }, TICK_MS);
  waiting = own;
}

export function stopWaiting(): void {
  clearInterval(waiting);
  waiting = 0;
}
