import type { ArtifactReference } from './references.ts';

/** A piece of a line: plain text, or something that is drawn in a way of its own. */
export type Inline =
  | string
  | { kind: 'bold' | 'code'; content: Inline[] }
  | { kind: 'mention' | 'status'; text: string }
  | { kind: 'link'; address: string; content: Inline[] }
  | { kind: 'file'; artifact: ArtifactReference; content: Inline[] }
  | { kind: 'image'; address: string; alt: string; artifact?: ArtifactReference };

export interface MdOptions {
  /** Finds the artifact that a text names; without it no text turns into a reference. */
  resolveArt?: (reference: string) => ArtifactReference | undefined;
  /** Address of an artifact's picture. */
  artSrc?: (artifact: ArtifactReference) => string;
}

/**
 * A line between two rules. What earlier rules have made stands in the text as one `MADE` character each: a later rule
 * can enclose it but never reach into it.
 */
interface Line {
  text: string;
  made: Made[];
}

interface Made {
  piece: Inline;
  /** As it stood in the source. */
  written: string;
}

interface Match {
  index: number;
  written: string;
  /** What the marks enclose. */
  inside: string;
  target: string;
}

const MADE = '\uFFFC';
const PUNCTUATION = '，。、；：！？（）「」『』《》【】…—～·';
const MENTION = new RegExp(`(?<=^|[\\s${PUNCTUATION}${MADE}])@[^\\s<>"'\`${PUNCTUATION}${MADE}]+`, 'g');

/** What stands out in the data cells of a table. */
const BAD_WORDS = ['报警', '告警', '故障', '异常', '无数据', '未到达', '离线', '超温', '漏水', 'stale', 'uncertain'];
const STATUS = new RegExp(`(?<=^|[\\s/／、,，])(?:${BAD_WORDS.join('|')})(?=$|[\\s/／、,，])`, 'g');

/** Reads the text of a line, a heading or a table cell. */
export function inline(text: string, options: MdOptions): Inline[] {
  return pieces(marked(text, options));
}

/** The same for a data cell, where status words stand out. */
export function inlineData(text: string, options: MdOptions): Inline[] {
  const line = marked(text, options);
  return pieces(replace(line, words(line.text, STATUS), (word) => ({ kind: 'status', text: word.text })));
}

/** Finds the mentions of files (`@path`) in a plain text. */
export function splitMentions(text: string): Inline[] {
  return pieces(mentions(lineOf(text)));
}

/** Images, bold, code, links, mentions: each rule works on what the one before has left. */
function marked(text: string, options: MdOptions): Line {
  const line = lineOf(text);
  if (!/[*`[]/.test(text)) return mentions(line);
  const withImages = replace(line, brackets(text, '!['), (alt, source) => image(written(alt), source, options));
  const withBold = replace(withImages, enclosed(withImages.text, /\*\*([^*]+)\*\*/g), (inside) => ({
    kind: 'bold',
    content: pieces(mentions(links(code(inside, options), options))),
  }));
  return mentions(links(code(withBold, options), options));
}

function image(alt: string, source: string, options: MdOptions): Inline | undefined {
  const artifact = resolve(source, options);
  const address = artifact ? options.artSrc?.(artifact) : isWebAddress(source) && source;
  return address ? { kind: 'image', address, alt, artifact } : undefined;
}

function code(line: Line, options: MdOptions): Line {
  return replace(line, enclosed(line.text, /`([^`]+)`/g), (inside) => {
    const artifact = resolve(written(inside), options);
    if (artifact) return { kind: 'file', artifact, content: [artifact.name || '成果'] };
    return { kind: 'code', content: pieces(links(inside, options)) };
  });
}

function links(line: Line, options: MdOptions): Line {
  return replace(line, brackets(line.text, '['), (label, target) => {
    if (isWebAddress(target)) return { kind: 'link', address: target, content: pieces(label) };
    const artifact = resolve(target, options);
    return artifact && { kind: 'file', artifact, content: pieces(label) };
  });
}

function mentions(line: Line): Line {
  if (!line.text.includes('@')) return line;
  return replace(line, words(line.text, MENTION), ({ text }) => ({ kind: 'mention', text }));
}

function resolve(reference: string, { resolveArt }: MdOptions): ArtifactReference | undefined {
  const name = reference.trim();
  return name ? resolveArt?.(name) : undefined;
}

function isWebAddress(target: string): boolean {
  return /^https?:\/\//i.test(target);
}

function* words(text: string, pattern: RegExp): Iterable<Match> {
  for (const { 0: word, index } of text.matchAll(pattern)) yield { index, written: word, inside: word, target: '' };
}

function* enclosed(text: string, pattern: RegExp): Iterable<Match> {
  for (const match of text.matchAll(pattern)) {
    yield { index: match.index, written: match[0], inside: match[1]!, target: '' };
  }
}

/**
 * Finds `[label](target)`. By hand, since a pattern would read the rest of the line again for every `[` in it, and a
 * model that is stuck can write a hundred thousand of them.
 */
function* brackets(text: string, opening: '[' | '!['): Iterable<Match> {
  const stop = /[)\s]/g;
  let end = 0;
  let from = 0;
  for (let close = text.indexOf(']('); close >= 0; close = text.indexOf('](', from)) {
    const before = text.slice(from, close);
    const start = before.indexOf(opening, before.lastIndexOf(']') + 1);
    if (end < close + 2) {
      stop.lastIndex = close + 2;
      end = stop.exec(text)?.index ?? text.length;
    }
    const inside = start < 0 ? '' : before.slice(start + opening.length);
    if (start < 0 || text[end] !== ')' || end === close + 2 || (!inside && opening === '[')) {
      from = close + 1;
      continue;
    }
    const target = text.slice(close + 2, end);
    yield { index: from + start, written: text.slice(from + start, end + 1), inside, target };
    from = end + 1;
  }
}

function lineOf(text: string): Line {
  const own = text.includes(MADE) ? text.split(MADE).length - 1 : 0;
  return { text, made: Array.from({ length: own }, () => ({ piece: MADE, written: MADE })) };
}

/** Puts a piece in the place of each match for which `make` gives one. */
function replace(
  line: Line,
  matches: Iterable<Match>,
  make: (inside: Line, target: string) => Inline | undefined,
): Line {
  const result: Line = { text: '', made: [] };
  let from = 0;
  let passed = 0;
  const take = (text: string): Line => {
    const count = line.made.length ? text.split(MADE).length - 1 : 0;
    passed += count;
    return { text, made: line.made.slice(passed - count, passed) };
  };
  const keep = (part: Line) => {
    result.text += part.text;
    for (const made of part.made) result.made.push(made);
  };
  for (const match of matches) {
    keep(take(line.text.slice(from, match.index)));
    const start = passed;
    const inside = take(match.inside);
    const target = written(take(match.target));
    passed = start;
    const whole = take(match.written);
    const piece = make(inside, target);
    keep(piece === undefined ? whole : { text: MADE, made: [{ piece, written: written(whole) }] });
    from = match.index + match.written.length;
  }
  if (from === 0) return line;
  keep(take(line.text.slice(from)));
  return result;
}

/** The text as it stood in the source. */
function written({ text, made }: Line): string {
  let next = 0;
  return made.length ? text.replaceAll(MADE, () => made[next++]!.written) : text;
}

function pieces({ text, made }: Line): Inline[] {
  return text
    .split(MADE)
    .flatMap((part, index) => (index ? [made[index - 1]!.piece, part] : [part]))
    .filter((piece) => piece !== '');
}
