import { isAbsent } from './text.ts';

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };

/** A text as it stands between tags or in a quoted attribute; empty for a missing one. */
export function escapeHtml(text: unknown): string {
  return isAbsent(text) ? '' : String(text).replace(/[&<>"']/g, (sign) => ENTITIES[sign]!);
}

export interface CsvOptions {
  /** A text that a spreadsheet would run as a formula gets an apostrophe before it. For what people outside typed. */
  noFormulas?: boolean;
}

/** One line of a table, without its line end. Records and lists stand in it as JSON, missing values as nothing. */
export function csvLine(values: unknown[], options: CsvOptions = {}): string {
  return values.map((value) => csvCell(value, options)).join(',');
}

export function csvCell(value: unknown, { noFormulas = false }: CsvOptions = {}): string {
  if (isAbsent(value)) return '';
  const text = typeof value === 'object' ? JSON.stringify(value) : String(value);
  const safe = noFormulas && typeof value === 'string' && /^[=+\-@]/.test(text) ? `'${text}` : text;
  return /[",\r\n]/.test(safe) ? `"${safe.replaceAll('"', '""')}"` : safe;
}
