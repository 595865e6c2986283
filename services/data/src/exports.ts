import type { ServerResponse } from 'node:http';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { breather, csvLine, eachLine } from '#common';

type Row = Record<string, unknown>;

export interface Export {
  /** The log, whose current file is sent and none of the older ones. */
  file: string;
  /** What the downloaded file is called, without its ending. */
  name: string;
  columns: readonly string[];
  matches(row: Row): boolean;
  /** `ndjson` or `jsonl` for whole records; else a table. */
  format?: string;
}

/** Sends a log as a file, line by line however long it is. */
export async function sendExport(res: ServerResponse, { file, name, columns, matches, format }: Export): Promise<void> {
  const whole = ['ndjson', 'jsonl'].includes(format?.toLowerCase() ?? '');
  const [ending, type] = whole ? ['ndjson', 'application/x-ndjson'] : ['csv', 'text/csv'];
  res.writeHead(200, {
    'content-type': `${type}; charset=utf-8`,
    'content-disposition': `attachment; filename="${name}.${ending}"`,
    'cache-control': 'no-store',
  });
  const text = whole
    ? lines('', file, matches, (row) => JSON.stringify(row))
    : lines(`\uFEFF${columns.join(',')}`, file, matches, (row) =>
        csvLine(
          columns.map((column) => row[column]),
          { noFormulas: true },
        ),
      );
  await pipeline(Readable.from(text), res).catch(() => {}); // the reader left
}

/** The last line has no line feed behind it. */
async function* lines(head: string, file: string, matches: Export['matches'], write: (row: Row) => string) {
  const pause = breather();
  let before = head ? '\n' : '';
  yield head;
  for (const row of eachLine(file)) {
    await pause();
    if (!matches(row)) continue;
    yield before + write(row);
    before = '\n';
  }
}

/** Bounds are compared as texts, so that a date alone stands for its first moment. */
export function isWithin(row: Row, from: string | undefined, to: string | undefined): boolean {
  const ts = String(row.ts ?? '');
  return !(from && ts < from) && !(to && ts > to);
}
