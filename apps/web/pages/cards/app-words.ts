import { textOf } from '#common/text';
import type { AppListItem } from '#contracts/apps';

/** What people call an app. */
export function displayName({ manifest, name }: Pick<AppListItem, 'manifest' | 'name'>): string {
  return textOf(manifest?.name) || name || '未命名应用';
}

/** For whom an app is, as its adoption fixes it. */
export const AUDIENCE_TEXT: Readonly<Record<string, string>> = Object.freeze({
  self: '仅自己',
  team: '本团队',
  all: '全站',
});
