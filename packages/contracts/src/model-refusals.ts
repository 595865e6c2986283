import { asRecord, cutPoints, isRecord, parseJson, textOf } from '#common/text';

/**
 * What is wrong with a question to a model endpoint:
 * `passing` may be gone a moment later, `loading` when the model has been loaded;
 * `key`, `address` and `model` are what the settings name, and `credit` is what the account lacks;
 * `too_long` is the conversation together with the room for an answer;
 * `tool` is one of the tools offered, or the way in which all of them are described;
 * `thoughts` of an earlier answer are missing or don't fit, `content` is what was said last;
 * `final` is all else.
 */
export type RefusalKind =
  | 'passing'
  | 'loading'
  | 'key'
  | 'address'
  | 'model'
  | 'credit'
  | 'too_long'
  | 'tool'
  | 'thoughts'
  | 'content'
  | 'final';

export interface ModelRefusal {
  kind: RefusalKind;
  status: number;
  /** The endpoint's own, on one line. */
  words: string;
  /** The place or the name of the tool that is meant, where one is named. */
  tool?: string;
}

// Endpoints say it each in its own words. A false alarm costs a few requests and nothing else.

/** Some say these two with the status of a busy moment. */
const NO_CREDIT =
  /欠费|(余额|额度)不足|insufficient.?(user.?)?(balance|quota)|exceeded.?(your.?)?current.?quota|arrearage|overdue|exceeded.?budget|budget has been exceeded/i;
const NO_SUCH_MODEL =
  /(model|模型).*(not.?(found|exist)|unknown|不存在)|(unknown|invalid|no such) model|no available channel|无可用渠道/i;

const TOO_LONG =
  /(prompt|input|request|conversation|tokens|length) (is )?too (long|large)|context.?(length|window|size|limit)|(token|length) limit|(max|input).?length|max.?(completion.?|message.?)?tokens|上下文|过长|超长/i;
/** Whoever answers for what a model says refuses a whole conversation for a word in it. */
const CONTENT =
  /exists risk|high risk|inappropriate content|data.?inspection|content.?(filter|management|policy)|sensitive.?(content|information)|敏感|不安全/i;
const THOUGHTS = /(thinking|reasoning).*(passed back|must start)|signature/i;
const ONE_TOOL = /\btools[.[](\d+)|\b(?:function|tool) ['"`]([\w-]+)['"`]/i;
/** Some servers make a grammar of the tools, or put them through the model's template, and name none of them. */
const ALL_TOOLS = /schema|grammar|template/i;

/**
 * What the refusal of a question means. Some endpoints repeat the key in it; a short one is no secret but any word.
 * Where there is nothing, some answer with a status of 200 all the same.
 */
export function readRefusal(answered: number, said: string, key = ''): ModelRefusal {
  const body = key.length < 8 ? said : said.replaceAll(key, '****');
  const parsed = asRecord(parseJson(body));
  const fault = isRecord(parsed.error) ? parsed.error : parsed;
  const message = textOf(fault.message) || textOf(parsed.error);
  // a proxy on the way answers with a page
  const plain = message ? [textOf(fault.type), message].filter(Boolean).join(': ') : body.replace(/<[^>]*>/g, ' ');
  const words = cutPoints(plain.replace(/\s+/g, ' ').trim(), 300);
  const status = answered === 200 ? (statusIn(fault.code) ?? 404) : answered;
  const kind = kindOf(status, `${textOf(fault.code)} ${words}`);
  const [, place, name] = (kind === 'tool' && ONE_TOOL.exec(words)) || [];
  return { kind, status, words, tool: place ?? name };
}

function kindOf(status: number, words: string): RefusalKind {
  if (status === 402 || NO_CREDIT.test(words)) return 'credit';
  const named = words.replace(/(?<![\w-])\/\S+/g, ''); // an address may have the word in it as well
  if (NO_SUCH_MODEL.test(named) || (status === 404 && /model/i.test(named))) return 'model';
  if (status === 401) return 'key';
  if ([404, 405, 501].includes(status)) return 'address';
  if (status === 413) return 'too_long';
  if (status === 408 || status === 429 || status >= 500) return /loading/i.test(words) ? 'loading' : 'passing';
  if (CONTENT.test(words)) return 'content';
  if (status === 403) return 'final';
  if (THOUGHTS.test(words)) return 'thoughts';
  if (ONE_TOOL.test(words)) return 'tool';
  if (TOO_LONG.test(words)) return 'too_long';
  return ALL_TOOLS.test(words) ? 'tool' : 'final';
}

/** An error that comes when the answer has begun, judged as if it had come before; null for anything else. */
export function refusalIn(event: Record<string, unknown>, key = ''): ModelRefusal | null {
  const isError = event.type === 'error' || event.error || typeof event.message === 'string';
  if (!isError) return null;
  const { code, type } = isRecord(event.error) ? event.error : event;
  return readRefusal(statusIn(code) ?? statusOf(textOf(type)), JSON.stringify(event), key);
}

function statusIn(code: unknown): number | undefined {
  return Number(code) >= 400 && Number(code) < 600 ? Number(code) : undefined;
}

function statusOf(type: string): number {
  if (/(invalid|bad).?request/i.test(type)) return 400;
  return (
    { authentication_error: 401, not_found_error: 404, request_too_large: 413, rate_limit_error: 429 }[type] ?? 500
  );
}
