/** An environment variable, trimmed. One set to empty text counts as set, so only an absent one gives the fallback. */
export function variable(name: string, fallback = ''): string {
  return process.env[name]?.trim() ?? fallback;
}
