/**
 * A call from one program to another, declared once for whoever answers and whoever asks:
 *
 *   export const renameSession = call<{ title: string }, { id: string; title: string }>('POST', '/sessions/:id/rename');
 *
 * `Sent` is what goes along, null for nothing: the body, or the query where the method has none. `Given` is the data of
 * the reply.
 */
export interface Call<Sent = unknown, Given = unknown> {
  method: Method;
  /** `:name` stands for a value that is one piece of the path. */
  path: string;
  /** Known to the compiler alone. */
  types?: { sent: Sent; given: Given };
}

type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';

export function call<Sent = null, Given = unknown>(method: Method, path: string): Call<Sent, Given> {
  return { method, path };
}

/** The values of a path, by their names. */
export type PathValues = Record<string, string | number>;

/** Where and how a call is sent. What has no value is left out of a query. */
export function requestOf(
  { method, path }: Call,
  values: PathValues,
  sent: unknown,
): { address: string; method: Method; body?: unknown } {
  const address = path.replace(/:(\w+)/g, (_, name: string) => {
    const value = values[name];
    if (value === undefined) throw new Error(`${method} ${path} needs "${name}"`);
    return encodeURIComponent(value);
  });
  if (method !== 'GET' && method !== 'DELETE') return { address, method, body: sent ?? {} };
  const given = Object.entries(sent ?? {}).filter(([, value]) => value !== undefined && value !== '');
  const query = new URLSearchParams(given.map(([name, value]) => [name, String(value)]));
  return { address: query.size ? `${address}?${query}` : address, method };
}

/** What came from outside under the declared names, before anybody has looked at the values. */
export type Unchecked<Declared> = { [Name in NamesOf<Declared>]?: unknown };

/** The names in any of the forms that a record may have. */
export type NamesOf<Declared> = Declared extends unknown ? keyof Declared : never;
