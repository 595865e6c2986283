import path from 'node:path';
import { fileVersion, parseJsonFile, replaceFile, replaceLargeFile, setAside, type WriteOptions } from './files.ts';
import { serial, whileFileLocked, withFileLock } from './serial.ts';
import { deepFreeze, describeError, isRecord } from './text.ts';

/**
 * Turns what a file says into the document, or into null when it is none. A missing file says `undefined`, so the
 * default value of the parameter is the document to begin with: `(found = { users: [] }) => …`.
 */
export type DocumentCheck<T> = (found: unknown) => T | null;

/** The check of a document that may be any record. */
export function anyRecord<T extends object>(found: unknown = {}): T | null {
  return isRecord(found) ? (found as T) : null;
}

export interface DocumentOptions extends WriteOptions {
  /**
   * What a damaged file means. `error`: reading and writing fail until somebody has mended or removed it, for documents
   * that must not begin anew by themselves. `set-aside`: it reads as a missing one, and the next change keeps it as
   * `<file>.damaged-<ms>`.
   */
  damaged?: 'error' | 'set-aside';
  /** Told when a damaged file reads as a missing one: why it can't be parsed, or nothing when it holds something else. */
  onDamage?(fault: string): void;
  /** Other processes change it too: every change holds a lock. */
  shared?: boolean;
}

/**
 * A JSON document that is read, changed and written as one step. Making one costs nothing: a feature may do so at each
 * use, as long as `check` is the same function.
 *
 * Long work that saves several times on its way takes its turn by `serial` and uses `read` and `write`.
 */
export interface DocumentStore<T> {
  /** The document as it stands, parsed again only when the file has changed. It is frozen: everybody gets the same. */
  read(): T;
  /**
   * Lets `edit` change a copy, which then replaces the document; one change at a time, also when `edit` waits for
   * something. Nothing is written when it throws or changes nothing. It must not call `change` of the same document.
   */
  change<R>(edit: (document: T) => Promise<R> | R): Promise<R>;
  /** The same at once, for callers that can't wait. It fails while a change is under way that waits for something. */
  changeNow<R>(edit: (document: T) => R): R;
  /**
   * `change` for a document of many megabytes, so that nothing else waits for it: its lists are written piece by piece.
   * `edit` gets the frozen records themselves, and puts others in the place of those that it changes. It may be called
   * again, when somebody has changed the file by hand meanwhile.
   */
  changeParts<R>(edit: (document: T) => R): Promise<R>;
  /** Replaces the document, whatever it says. */
  write(document: T): void;
}

/** A file that holds something else than it should. It was left as it lies. */
export class DamagedDocument extends Error {
  override name = 'DamagedDocument';
  /** Why it can't be used, without the place where it lies. */
  readonly fault: string;

  constructor(file: string, fault: string) {
    super(`${file}: ${fault}`);
    this.fault = fault;
  }
}

/** Documents that somebody is changing while waiting for something. */
const underWay = new Set<string>();

export function documentStore<T>(
  file: string,
  check: DocumentCheck<T>,
  options: DocumentOptions = {},
): DocumentStore<T> {
  const place = path.resolve(file);

  function load(onDamage?: DocumentOptions['onDamage']): { document: T; damaged: boolean } {
    const { found, fault: told = '' } = whatStandsIn(place);
    const fault = told && options.private ? 'not valid JSON' : told; // the parser quotes what it found
    const document = fault ? null : check(found);
    if (document !== null) return { document, damaged: false };
    if (options.damaged !== 'set-aside') throw new DamagedDocument(place, fault || 'unexpected content');
    onDamage?.(fault);
    return { document: beginning(place, check), damaged: true };
  }

  function store(document: T, damaged: boolean): void {
    if (damaged) setAside(place, options);
    replaceFile(place, `${JSON.stringify(document, null, 2)}\n`, options);
  }

  /** Gives what is to be done once `edit` has changed the copy. */
  function begin(): { document: T; finish(): void } {
    const { document: found, damaged } = load();
    const before = JSON.stringify(found);
    const document = JSON.parse(before) as T; // `check` may have put in values that others hold too
    return {
      document,
      finish: () => {
        if (JSON.stringify(document) !== before) store(document, damaged);
      },
    };
  }

  /** Waits only if `edit` does, so that no change at once can come between. */
  function changeInTurn<R>(edit: (document: T) => Promise<R> | R): Promise<R> | R {
    const { document, finish } = begin();
    const outcome = edit(document);
    if (!(outcome instanceof Promise)) {
      finish();
      return outcome;
    }
    underWay.add(place);
    return outcome.then((result) => {
      finish();
      return result;
    });
  }

  async function changePartsInTurn<R>(edit: (document: T) => R): Promise<R> {
    const version = fileVersion(place);
    const { document: found, damaged } = current();
    if (damaged) return changeInTurn(edit);
    const document = { ...found };
    const result = edit(document);
    if (isSameInParts(found, document)) return result;
    const isWanted = () => fileVersion(place) === version;
    if (!(await replaceLargeFile(place, piecesOf(document), { ...options, isWanted }))) return changePartsInTurn(edit);
    freezeNew(document);
    remember(place, check, { version: fileVersion(place), document, damaged: false });
    return result;
  }

  function atOnce<R>(act: () => R): R {
    if (underWay.has(place)) throw new Error(`${place} is being changed`);
    return options.shared ? withFileLock(place, act) : act();
  }

  function current(): { document: T; damaged: boolean } {
    return cached(place, check, () => deepFreeze(load(options.onDamage)));
  }

  function read(): T {
    try {
      return current().document;
    } catch (error) {
      if (options.damaged !== 'set-aside') throw error;
      options.onDamage?.(describeError(error));
      return deepFreeze(beginning(place, check)); // it can't be read at this moment; a change would fail
    }
  }

  function inTurn<R>(change: () => Promise<R> | R): Promise<R> {
    return serial(`document:${place}`, async () => {
      try {
        return await (options.shared ? whileFileLocked(place, change) : change());
      } finally {
        underWay.delete(place);
      }
    });
  }

  return {
    read,
    change: (edit) => inTurn(() => changeInTurn(edit)),
    changeParts: (edit) =>
      inTurn(() => {
        underWay.add(place);
        return changePartsInTurn(edit);
      }),
    changeNow: (edit) =>
      atOnce(() => {
        const { document, finish } = begin();
        const result = edit(document);
        finish();
        return result;
      }),
    write: (document) => atOnce(() => store(document, load().damaged)),
  };
}

/** `fault` says why the file can't be parsed. One that can't even be read is no damaged one: that is thrown. */
function whatStandsIn(file: string): { found?: unknown; fault?: string } {
  try {
    return { found: parseJsonFile(file) };
  } catch (error) {
    if (error instanceof SyntaxError) return { fault: describeError(error) };
    if (['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '')) return {};
    throw error;
  }
}

function beginning<T>(file: string, check: DocumentCheck<T>): T {
  const document = check(undefined);
  if (document === null) throw new Error(`${file}: nothing to begin with`);
  return document;
}

interface Known<T> {
  version: string;
  document: T;
  damaged: boolean;
}

/** What each file said when it was last read, by the function that understands it. */
const known = new WeakMap<DocumentCheck<unknown>, Map<string, Known<unknown>>>();

function cached<T>(file: string, check: DocumentCheck<T>, read: () => Omit<Known<T>, 'version'>): Known<T> {
  const version = fileVersion(file);
  const last = known.get(check)?.get(file) as Known<T> | undefined;
  return last?.version === version ? last : remember(file, check, { version, ...read() });
}

function remember<T>(file: string, check: DocumentCheck<T>, state: Known<T>): Known<T> {
  const documents = known.get(check) ?? new Map<string, Known<unknown>>();
  known.set(check, documents.set(file, state));
  return state;
}

function isSameInParts<T>(one: T, other: T): boolean {
  const names = Object.keys({ ...one, ...other } as object) as (keyof T)[];
  return names.every((name) => one[name] === other[name]);
}

/** Stops at what is frozen already: most records of a large document are the old ones. */
function freezeNew(value: unknown): void {
  if (Object.isFrozen(value)) return;
  Object.freeze(value);
  Object.values(value as object).forEach(freezeNew);
}

const RECORDS_AT_ONCE = 200;

/** The document as it is always written, some hundred records of its lists at a time. */
function* piecesOf(document: unknown): Generator<string> {
  const parts = Object.entries(document as object).filter(([, value]) => value !== undefined);
  for (const [i, [name, value]] of parts.entries()) {
    yield `${i === 0 ? '{' : ','}\n  ${JSON.stringify(name)}: `;
    if (Array.isArray(value) && value.length > 0) yield* listPieces(value);
    else yield indented(value);
  }
  yield parts.length === 0 ? '{}\n' : '\n}\n';
}

function* listPieces(records: readonly unknown[]): Generator<string> {
  for (let from = 0; from < records.length; from += RECORDS_AT_ONCE) {
    const list = indented(records.slice(from, from + RECORDS_AT_ONCE));
    yield (from === 0 ? '[' : ',') + list.slice(1, -']'.length).trimEnd();
  }
  yield '\n  ]';
}

const indented = (value: unknown) => JSON.stringify(value, null, 2).replaceAll('\n', '\n  ');
