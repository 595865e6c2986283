import { isAbsent, isRecord } from '#common';
import type { FieldMap } from './types.ts';

/** One step of a path. `each` stands for every element of the list that the property holds. */
export interface PathSegment {
  name: string;
  each: boolean;
}

type Fields = Record<string, unknown>;

const PASS_THROUGH = '*';

export function tokenizePath(path: string): PathSegment[] {
  return path.split('.').map((part) => {
    const each = part.endsWith('[]');
    return { name: each ? part.slice(0, -2) : part, each };
  });
}

/** The value at a path; for `items[].message` the list of all messages. */
export function readPath(value: unknown, path: string): unknown {
  return read(value, tokenizePath(path));
}

function read(value: unknown, [segment, ...rest]: PathSegment[]): unknown {
  if (!segment) return value ?? undefined;
  if (!isRecord(value) || !Object.hasOwn(value, segment.name)) return undefined;
  const found = value[segment.name];
  if (!segment.each) return read(found, rest);
  return Array.isArray(found) ? found.map((element) => read(element, rest)) : undefined;
}

/** Writes a value at a path. A list that goes to `alerts[].text` is spread over the elements by their position. */
export function writePath(target: Fields, path: string, value: unknown): void {
  write(target, tokenizePath(path), value);
}

function write(target: Fields, [segment, ...rest]: PathSegment[], value: unknown): void {
  if (!segment || isAbsent(value)) return;
  const { name, each } = segment;
  const existing = Object.hasOwn(target, name) ? target[name] : undefined;
  if (each) {
    const elements: unknown[] = Array.isArray(existing) ? existing : [];
    [value].flat().forEach((element, index) => {
      elements[index] = written(elements[index], rest, element);
    });
    target[name] = elements;
  } else {
    target[name] = written(existing, rest, value);
  }
}

/** What stands at a place once the value is in it: the value itself, or the record that holds it further down. */
function written(existing: unknown, rest: PathSegment[], value: unknown): unknown {
  if (rest.length === 0) return value;
  const holder = isRecord(existing) ? existing : {};
  write(holder, rest, value);
  return holder;
}

/** Capability arguments become request fields. What the caller left out stays out: the server has its own defaults. */
export function mapRequest(args: Fields, map?: FieldMap | null): Fields {
  return map ? mapped(args, map) : args;
}

/** The interface's data becomes the capability's output, which holds only what the map names. */
export function mapResponse(data: unknown, map?: FieldMap | null): unknown {
  return map ? mapped(data, map) : data;
}

function mapped(source: unknown, map: FieldMap): Fields {
  const result: Fields = {};
  for (const [from, to] of Object.entries(map)) {
    if (from === PASS_THROUGH && to === PASS_THROUGH) passThrough(source, map, result);
    else writePath(result, to, readPath(source, from));
  }
  return result;
}

function passThrough(source: unknown, map: FieldMap, result: Fields): void {
  for (const [name, value] of Object.entries(isRecord(source) ? source : {})) {
    if (!Object.hasOwn(map, name) && !isAbsent(value)) result[name] = value;
  }
}

/** Without the leading `?`. Lists and records travel as JSON. */
export function toQueryString(fields?: Fields | null): string {
  return Object.entries(fields ?? {})
    .filter(([, value]) => !isAbsent(value))
    .map(([name, value]) => `${encode(name)}=${encode(typeof value === 'object' ? JSON.stringify(value) : value)}`)
    .join('&');
}

/** A text may hold half a character, which has no encoding. */
function encode(value: unknown): string {
  return encodeURIComponent(String(value).toWellFormed());
}
