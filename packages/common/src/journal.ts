import { breather } from './breather.ts';
import type { WriteOptions } from './files.ts';
import { appendLines, eachTextLineBackwards, parseRecord } from './json-lines.ts';
import { listRotated, type RotationOptions, rotateIfNeeded } from './rotation.ts';

export interface JournalOptions extends WriteOptions {
  /** When the file is moved aside, and how many old ones stay. Readers go on in those. It only grows without this. */
  rotate?: RotationOptions;
}

export interface JournalPage<Entry> {
  /** The entries that are wanted; all when not given. */
  match?(entry: Entry): boolean;
  /** How many of them are passed over. */
  skip?: number;
  /** How many are given; 100 when not given. */
  limit?: number;
  /** How many of the last lines are looked at, damaged ones included; all when not given. */
  lines?: number;
}

/** Records that are only ever added, one line each. */
export interface Journal<Entry> {
  readonly file: string;
  /** Each record as one whole line. It fails when the disk does; whoever merely takes notes may ignore that. */
  append(...entries: Entry[]): void;
  /** A page of entries, the last written first. It reads only as far back as it must, and holds nobody up. */
  newest(page?: JournalPage<Entry>): Promise<Entry[]>;
  /** All entries one by one, the last written first. */
  backwards(): Generator<Entry>;
}

export function journal<Entry extends object = Record<string, unknown>>(
  file: string,
  options: JournalOptions = {},
): Journal<Entry> {
  function* lines(): Generator<string> {
    const older = options.rotate ? listRotated(file) : []; // listed first: what is moved meanwhile isn't read twice
    for (const name of [file, ...older]) yield* eachTextLineBackwards(name);
  }

  async function newest(page: JournalPage<Entry> = {}): Promise<Entry[]> {
    const { match = () => true, skip = 0, limit = 100, lines: most = Number.POSITIVE_INFINITY } = page;
    const pause = breather();
    const found: Entry[] = [];
    let [seen, matches] = [0, 0];
    if (limit <= 0 || most <= 0) return found;
    for (const line of lines()) {
      const entry = parseRecord<Entry>(line);
      if (entry && match(entry) && ++matches > skip) found.push(entry);
      if (found.length >= limit || ++seen >= most) break;
      await pause();
    }
    return found;
  }

  return {
    file,
    append(...entries) {
      rotateIfNeeded(file, options.rotate);
      appendLines(file, entries, options);
    },
    newest,
    *backwards() {
      for (const line of lines()) {
        const entry = parseRecord<Entry>(line);
        if (entry) yield entry;
      }
    },
  };
}
