import { tabStore } from '#kit';

const NAME = 'qz-market-admin';

/** The administrator's token, for whoever has no account. It is gone when the tab is closed. */
export const token = {
  get: () => tabStore.get(NAME) ?? '',
  set: (value: string) => tabStore.set(NAME, value.trim()),
  forget: () => tabStore.remove(NAME),
};
