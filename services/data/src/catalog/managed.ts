/*
 * Keeps the hand-written catalogue entries in one JSON document under the data directory and moves
 * them through draft, published and archived. Reads filter what the store holds, while each change
 * runs inside one `changeNow` callback, so that look-up, checks and writing work on the same list.
 * Updating and changing the status hand an edit function to `change`, which stamps time and actor
 * and returns the entry before and after. Input goes through the helpers of entry-fields first,
 * and refusals are thrown as `CatalogError`.
 */
import { randomBytes } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import { documentStore, isRecord, newestFirst, recordsIn } from '#common';
import { type CatalogEntry, ENTRY_STATUSES, type PublishedEntry } from '#contracts/data-service';
import { dataDir } from '#dataauth';
import { CatalogError, describedBy, identityOf, kindOf, referencesIn, sensitivityOf, tagsIn } from './entry-fields.ts';

export { CatalogError };

/**
 * The catalogue that the owner's staff write: which devices, points, capabilities and data sets there are, and how
 * sensitive they are. An entry goes from draft to published and is archived in the end; none is ever removed.
 */
interface Catalog {
  version: 1;
  /**
   * In order of creation: new entries are pushed at the end and a change replaces an entry at its
   * own index.
   */
  entries: CatalogEntry[];
}

export interface EntryFilter {
  status?: string;
  system?: string;
  /** A part of the name, the id or the description. */
  q?: string;
  includeArchived?: boolean;
}

type By = { actor?: string };

export interface Changed {
  before: CatalogEntry;
  /** The same where there was nothing to change. */
  entry: CatalogEntry;
}

/** Newest change first. The statistics count every entry, whatever the filter leaves over. */
export function list({ status, system, q = '', includeArchived = false }: EntryFilter = {}) {
  const all = store().read().entries;
  const wanted = q.toLowerCase();
  // The status filter comes after the archive filter, so asking for 'archived' gives nothing
  // unless `includeArchived` is set too. An empty `q` is contained in every text and filters
  // nothing. Reversing puts later created entries first where `updatedAt` is equal, as sorting is
  // stable. The filters have made a new array by then, so the stored order is untouched.
  const entries = all
    .filter((entry) => includeArchived || entry.status !== 'archived')
    .filter((entry) => !status || entry.status === status)
    .filter((entry) => !system || isSame(entry.system, system))
    .filter(({ name, id, description }) => [name, id, description].some((text) => text.toLowerCase().includes(wanted)))
    .reverse()
    .sort(newestFirst(({ updatedAt }) => updatedAt));
  // Starting every known status at 0 keeps those without entries in the reply.
  const stats: Record<string, number> = Object.fromEntries(ENTRY_STATUSES.map((name) => [name, 0]));
  for (const entry of all) stats[entry.status] = (stats[entry.status] ?? 0) + 1;
  return { count: entries.length, entries, stats };
}

/** What clients see. */
export function published({ system, q }: Pick<EntryFilter, 'system' | 'q'> = {}): PublishedEntry[] {
  return list({ status: 'published', system, q }).entries.map((entry) => {
    // Fields are picked by name, so who created or changed an entry stays out of the clients'
    // copy, and a field added to `CatalogEntry` is not shown until it is named here.
    const { id, name, description, kind, sensitivity, tags, refs, version, publishedAt } = entry;
    return { id, system: entry.system, name, description, kind, sensitivity, tags, refs, version, publishedAt };
  });
}

/**
 * Finds an entry by its exact id in whatever status, drafts and archived ones included.
 */
export function get(id: string): CatalogEntry | null {
  return (
    store()
      .read()
      .entries.find((entry) => entry.id === id) ?? null
  );
}

export function create(input: Record<string, unknown>, { actor = 'admin' }: By = {}): CatalogEntry {
  const { system, name } = identityOf(input);
  const description = describedBy(input.description);
  // The duplicate check and the push share one callback: checked outside it, the same pair could
  // be added in between.
  return store().changeNow(({ entries }) => {
    refuseSecond(entries, system, name);
    const now = new Date().toISOString();
    // The id is made once and stays through renaming. System 'BAS' and name 'Pump Room 1' give
    // `cat_bas_pump-room-1_` and six random hex digits, which tell entries with equal slugs apart.
    const entry: CatalogEntry = {
      id: `cat_${slugOf(system)}_${slugOf(name)}_${randomBytes(3).toString('hex')}`,
      system,
      name,
      description,
      kind: kindOf(input.kind),
      sensitivity: sensitivityOf(input.sensitivity),
      tags: tagsIn(input.tags),
      refs: referencesIn(input.refs),
      status: 'draft',
      version: 1,
      createdAt: now,
      createdBy: actor,
      updatedAt: now,
      updatedBy: actor,
    };
    entries.push(entry);
    return entry;
  });
}

/** Changes what `patch` names of an entry, but for its id and status. */
export function update(id: string, patch: Record<string, unknown>, by: By = {}): Changed {
  return change(id, by, (entry, entries) => {
    if (entry.status === 'archived') throw new CatalogError('archived', '已归档的目录项不能修改');
    // Tells a field that was left out, which keeps its value, from one sent empty or undefined,
    // which goes through its helper.
    const has = (field: keyof CatalogEntry) => Object.hasOwn(patch, field);
    const renamed = has('system') || has('name');
    // A patch may name only one half of the identity; the entry supplies the other, so that the
    // pair is checked as a whole.
    const { system, name } = renamed ? identityOf({ ...entry, ...patch }) : entry;
    // Passing the id keeps the entry from clashing with itself, as when only upper and lower case
    // change.
    if (renamed) refuseSecond(entries, system, name, id);
    // Only an update raises the version; status changes leave it. An entry without a version
    // counts as 1 and goes to 2.
    return {
      system,
      name,
      ...(has('description') && { description: describedBy(patch.description) }),
      ...(has('kind') && { kind: kindOf(patch.kind) }),
      ...(has('sensitivity') && { sensitivity: sensitivityOf(patch.sensitivity) }),
      ...(has('tags') && { tags: tagsIn(patch.tags) }),
      ...(has('refs') && { refs: referencesIn(patch.refs) }),
      version: (entry.version || 1) + 1,
    };
  });
}

export function publish(id: string, by: By = {}): Changed {
  return change(id, by, ({ status }) => {
    if (status === 'archived') throw new CatalogError('archived', '已归档，不能发布');
    const publishedAt = new Date().toISOString();
    // Publishing twice changes nothing, so the first `publishedAt` and the last `updatedAt` stand.
    // The default actor is repeated here because `change` applies its own only to `updatedBy`.
    return status === 'published' ? null : { status: 'published', publishedAt, publishedBy: by.actor ?? 'admin' };
  });
}

export function unpublish(id: string, by: By = {}): Changed {
  return change(id, by, ({ status }) => {
    if (status !== 'published') throw new CatalogError('not_published', '只有已发布的才能下架');
    // Both fields have to be named: spread over the entry, undefined replaces the old values,
    // whereas leaving them out would keep them on a draft.
    return { status: 'draft', publishedAt: undefined, publishedBy: undefined };
  });
}

export function archive(id: string, by: By = {}): Changed {
  // There is no way back from here: an archived entry can be neither updated, published nor
  // unpublished, and archiving it again changes nothing.
  return change(id, by, ({ status }) =>
    status === 'archived' ? null : { status: 'archived', archivedAt: new Date().toISOString() },
  );
}

/** Where the catalogue lies, once there is one. */
export function storePath(): string | null {
  return fs.existsSync(file()) ? file() : null;
}

/** Lays what `edit` gives over an entry; null leaves it as it is. */
function change(
  id: string,
  { actor = 'admin' }: By,
  edit: (entry: CatalogEntry, entries: CatalogEntry[]) => Partial<CatalogEntry> | null,
): Changed {
  return store().changeNow(({ entries }) => {
    const at = entries.findIndex((entry) => entry.id === id);
    // An index of -1 gives undefined, so an unknown id ends in the error below.
    const before = entries[at];
    if (!before) throw new CatalogError('not_found', `目录项不存在：${id}`);
    const changes = edit(before, entries);
    if (!changes) return { before, entry: before };
    // A new object, so that `before` keeps the old values for the caller. The stamps come after
    // `changes` and win over whatever an edit returns.
    const entry = { ...before, ...changes, updatedAt: new Date().toISOString(), updatedBy: actor };
    entries[at] = entry;
    return { before, entry };
  });
}

/**
 * Names are compared without regard to case, and archived entries don't count, so their names can
 * be used again. `id` is the entry being changed, if there is one.
 */
function refuseSecond(entries: CatalogEntry[], system: string, name: string, id?: string): void {
  const found = entries.some(
    (entry) =>
      entry.id !== id && entry.status !== 'archived' && isSame(entry.system, system) && isSame(entry.name, name),
  );
  if (found) throw new CatalogError('duplicate_entry', `目录项已存在：${system} / ${name}`);
}

function isSame(a: string, b: string): boolean {
  return a.toLowerCase() === b.toLowerCase();
}

function slugOf(text: string): string {
  // Each run of other characters becomes one hyphen. A text without Latin letters or digits, such
  // as '环控', shrinks to a single hyphen, is empty once trimmed and so becomes 'item'.
  const slug = text.toLowerCase().replace(/[^a-z0-9]+/g, '-');
  return slug.replace(/^-|-$/g, '').slice(0, 24) || 'item';
}

/**
 * Undefined content falls to the default and gives an empty catalogue; content of another shape
 * gives null instead.
 */
const asCatalog = (found: unknown = { version: 1, entries: [] }): Catalog | null =>
  isRecord(found) && Array.isArray(found.entries)
    ? ({ ...found, entries: recordsIn(found.entries) } as unknown as Catalog)
    : null;

/**
 * Worked out at each call, so a change in what `dataDir` gives is followed.
 */
const file = () => path.join(dataDir(), 'catalog', 'entries.json');

const store = () => documentStore(file(), asCatalog, { damaged: 'set-aside', shared: true });
