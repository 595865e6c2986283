import type { AppListItem, AppStatusView, Revision } from '#contracts/apps';

export type DockTab = 'app' | 'data' | 'arts';

/** What the dock knows of the user's apps. It belongs to the page, not to a session. */
export const dock = {
  tab: 'data' as DockTab,
  /** The user has chosen a tab: from then on none is shown unasked. */
  pinned: false,
  /** The dock has shown the app tab unasked, as it does only once. */
  autoSwitched: false,
  apps: [] as AppListItem[],
  /** The folder of the app that is shown, and its line in the list; empty while there is none. */
  name: '',
  app: undefined as AppListItem | undefined,
  /** Oldest first. */
  revisions: [] as Revision[],
  latest: 0,
  /** The revision that is looked at; 0 for the files as they stand. */
  rev: 0,
  /** False when the gateway gave no revisions: then the files are shown as they stand. */
  supportsRevs: true,
  /** An app without a revision gets its first one now, and is shown from there. */
  awaitsRevision: false,
  adopted: null as AppListItem['adopted'],
  /** Undefined until the market's word has come. */
  status: undefined as (Pick<AppStatusView, 'state'> & Partial<AppStatusView>) | undefined,
  mode: 'fit' as 'fit' | '1x',
  unreachable: false,
};
