import { store } from '#kit';

const KEPT = 'davudov.dataKey';

/** The key that the user entered for trying capabilities out; empty without one. */
export const dataKey = {
  read: () => store.get(KEPT) ?? '',
  keep: (key: string) => store.set(KEPT, key),
};
