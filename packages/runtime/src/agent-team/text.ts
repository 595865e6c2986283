import { cutPoints } from '#common';

/** How much of a sub-agent's task, and of its result, an event carries. */
export const AGENT_PROMPT_MAX = 512;
/** How much of a result is read from a sub-agent's session. */
export const AGENT_RESULT_MAX = 512;

/** A text of at most `max` characters; a longer one ends in "…". */
export function clipText(value: unknown, max = AGENT_PROMPT_MAX): string {
  const text = String(value ?? '')
    .replace(/\r\n?/g, '\n')
    .trim();
  const limit = Math.max(16, max > 0 ? max : AGENT_PROMPT_MAX);
  return cutPoints(text, limit) === text ? text : cutPoints(text, limit - 1, '…');
}

export function oneLine(value: unknown, max = 120): string {
  return clipText(String(value ?? '').replace(/\s+/g, ' '), max);
}
