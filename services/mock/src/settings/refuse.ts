import type { Answer } from '../plane/answer.ts';

/** How the settings routes refuse: 4000 and the status as code, with whatever helps the page beside it. */
export function refuse(status: number, message: string, more: Record<string, unknown> = {}): Answer {
  return { status, body: { code: 4000 + status, message, ...more } };
}
