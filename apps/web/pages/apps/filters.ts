import type { AppList } from '#contracts/app-work';
import type { AppListItem } from '#contracts/apps';
import { store } from '#kit';

/** Two kinds of apps are out of the way until the user asks for them. */
export type Filter = 'examples' | 'history';

const KEYS: Record<Filter, string> = { examples: 'davudov.apps.showDemo', history: 'davudov.apps.showHistory' };
/** An app may have been written while the client was still starting. */
const START_MS = 5000;

export const isShown = (filter: Filter) => store.get(KEYS[filter]) === '1';

export function show(filter: Filter, on: boolean): void {
  store.set(KEYS[filter], on ? '1' : '0');
}

/** Comes from the templates rather than from the user's own work. Whatever the user has adopted is the user's. */
function isExample({ manifest, name, adopted }: AppListItem): boolean {
  if (adopted) return false;
  return /模板|demo/i.test(String(manifest?.author ?? '')) || /-(demo|example)$/i.test(name);
}

interface Sifted {
  apps: AppListItem[];
  /** How many are left out, each counted once. */
  hidden: Record<Filter, number>;
}

/** Leaves out what nobody has asked for: examples, and what was last touched before this run of the client. */
export function sift({ apps, startedAt }: Pick<AppList, 'apps' | 'startedAt'>, shown: Record<Filter, boolean>): Sifted {
  const isOld = ({ updatedAt }: AppListItem) => startedAt > 0 && (updatedAt || 0) < startedAt - START_MS;
  const examples = apps.filter(isExample);
  const history = apps.filter((app) => isOld(app) && !isExample(app));
  return {
    apps: apps.filter((app) => (shown.examples || !isExample(app)) && (shown.history || !isOld(app))),
    hidden: {
      examples: shown.examples ? 0 : examples.length,
      history: shown.history ? 0 : history.length,
    },
  };
}
