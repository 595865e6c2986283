import { compareVersions, newestFirst } from '#common';
import type { ChangelogEntry, HistoryEntry } from '#contracts/diagnostics';

const VERSION = /^v?(\d+\.\d+\.\d+(?:-[\da-z.]+)?)/i;
const DATE = /\d{4}-\d{2}-\d{2}/;
const DATED = /^(\d{4}-\d{2}-\d{2})\s*[—–-]?\s*/;
const BEFORE_DATE = /^[\s—–\-|｜:：]+/;
const BEFORE_TITLE = /^[\s—–\-|｜:：(（]+/;

/** The releases of a change log, newest first, one entry for each version. */
export function parseChangelog(text: string): ChangelogEntry[] {
  const entries = sectionsOf(text).flatMap(({ heading, body }) => {
    const [found, version] = VERSION.exec(heading) ?? [];
    return found && version ? [{ version, ...titleOf(heading.slice(found.length)), body }] : [];
  });
  entries.sort((a, b) => compareVersions('semantic')(b.version, a.version) ?? 0);
  const merged = new Map<string, ChangelogEntry>();
  for (const entry of entries) {
    const first = merged.get(entry.version);
    merged.set(entry.version, first ? join(first, entry) : entry);
  }
  return [...merged.values()];
}

/** The entries of the development history: the dated ones, newest first, then the others. */
export function parseHistory(text: string): HistoryEntry[] {
  const entries = sectionsOf(text).map(({ heading, body }) => {
    const [found = '', date = ''] = DATED.exec(heading) ?? [];
    return { date, title: heading.slice(found.length), body };
  });
  const dated = entries.filter(({ date }) => date);
  dated.sort(newestFirst(({ date }) => date));
  return [...dated, ...entries.filter(({ date }) => !date)];
}

/** What stands under each heading of the second level. */
function sectionsOf(text: string): { heading: string; body: string }[] {
  return text
    .replaceAll('\r\n', '\n')
    .split(/^##(?=[^\S\n])/m)
    .slice(1)
    .map((section) => {
      const [heading = '', ...lines] = section.split('\n');
      const body = lines.filter((line) => !/^#\s/.test(line));
      return { heading: heading.trim(), body: body.join('\n').trim() };
    });
}

/** What follows the version in a heading: a date and a title, either of them in brackets or missing. */
function titleOf(rest: string): Pick<ChangelogEntry, 'date' | 'title'> {
  const text = rest.replace(BEFORE_DATE, '');
  const date = DATE.exec(text)?.[0] ?? '';
  const title = text.replace(date, '').replace(BEFORE_TITLE, '').trim();
  // The bracket around a title has lost its beginning; brackets inside the title stay.
  const count = (sign: RegExp) => title.match(sign)?.length ?? 0;
  const unopened = count(/[)）]/g) > count(/[(（]/g);
  return { date, title: unopened ? title.replace(/[)）]$/, '').trim() : title };
}

function join(first: ChangelogEntry, later: ChangelogEntry): ChangelogEntry {
  const part = [later.title && `### ${later.title}`, later.body].filter(Boolean).join('\n');
  return { ...first, title: first.title || later.title, body: [first.body, part].filter(Boolean).join('\n\n') };
}
