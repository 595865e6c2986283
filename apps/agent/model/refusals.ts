import { asRecord, cutPoints, parseJson } from '#common/text';

/**
 * What went wrong with a question to the model:
 * `passing` may be gone a moment later, and `unreachable` too, if the endpoint was there before;
 * `too_long` is the conversation together with the room for an answer, `tool` is one of the tools offered;
 * `final` is all else.
 */
export type FaultKind = 'passing' | 'unreachable' | 'too_long' | 'tool' | 'final';

export class ModelError extends Error {
  readonly kind: FaultKind;
  readonly retryAfterMs?: number;
  /** Which of the tools is meant, for the kind `tool`. */
  readonly tool?: number;

  constructor(reason: string, kind: FaultKind, more: Pick<ModelError, 'retryAfterMs' | 'tool'> = {}) {
    super(`model endpoint: ${reason}`);
    this.kind = kind;
    this.retryAfterMs = more.retryAfterMs;
    this.tool = more.tool;
  }
}

/** How endpoints say it, each in its own words. A false alarm costs a few requests and nothing else. */
const TOO_LONG =
  /(prompt|input|request|conversation) (is )?too (long|large)|context.?(length|window|size|limit)|(token|length) limit|(max|input).?length|max.?(completion.?)?tokens|上下文|过长/i;

export function refusalOf(status: number, body: string, retryAfter: string | undefined): ModelError {
  const fault = faultText(body);
  const reason = describeRefusal(status, fault);
  if (status === 408 || status === 429 || status >= 500) {
    const seconds = Number(retryAfter ?? Number.NaN);
    return new ModelError(reason, 'passing', { retryAfterMs: seconds >= 0 ? seconds * 1000 : undefined });
  }
  const tool = status === 400 ? /\btools[.[](\d+)/.exec(fault)?.[1] : undefined;
  if (tool) return new ModelError(reason, 'tool', { tool: Number(tool) });
  return new ModelError(reason, status === 413 || (status === 400 && TOO_LONG.test(fault)) ? 'too_long' : 'final');
}

/** Whoever started the turn knows a wrong address by `HTTP_404`; many endpoints answer 404 to a wrong model as well. */
function describeRefusal(status: number, fault: string): string {
  if (status === 413) return `the conversation is too long: ${fault}`;
  return `${status === 404 && /model/i.test(fault) ? '' : 'HTTP_'}${status} ${fault}`;
}

/** On one line, because the last line of an error is what the user gets to see. */
function faultText(body: string): string {
  const { type, message } = asRecord(asRecord(parseJson(body)).error);
  // a proxy on the way answers with a page
  const fault = message ? [type, message].filter(Boolean).join(': ') : body.replace(/<[^>]*>/g, ' ');
  return cutPoints(fault.replace(/\s+/g, ' ').trim(), 300);
}
