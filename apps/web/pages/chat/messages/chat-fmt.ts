/** One line for the user about a failed turn. */
export function friendlyError(code: string, detail = ''): string {
  return `${code} ${detail}`;
}

export function fmtSize(bytes: number): string {
  return `${bytes} B`;
}

export function fmtTok(count: number): string {
  return `${count}`;
}

/** How long ago a time was, like `5 分`; empty for none. */
export function relTime(ms: number): string {
  return `${ms}`;
}
