import type { IncomingMessage, ServerResponse } from 'node:http';
import { text } from 'node:stream/consumers';
import type { TestContext } from 'node:test';
import { serve } from '#tests/support';
import type { Capability, Endpoint, RoutesFile } from './types.ts';

export const TOKEN = 'northbound-token';
const PREFIX = '/qx-hmi-service/v2';

export interface Heard {
  method: string;
  /** Behind the interface's prefix. */
  path: string;
  body: string;
  headers: IncomingMessage['headers'];
}

export interface Platform {
  base: string;
  heard: Heard[];
}

export type Answer = [status: number, body: unknown, headers?: Record<string, string>];

/** A northbound platform that is as strict as the real one about who asks and how; `answer` says what it knows. */
export async function platform(t: TestContext, answer: (heard: Heard) => Answer): Promise<Platform> {
  const heard: Heard[] = [];
  const origin = await serve(t, async (request: IncomingMessage, response: ServerResponse) => {
    const { method = '', url = '', headers } = request;
    const one = { method, path: url.slice(PREFIX.length), body: await text(request), headers };
    heard.push(one);
    const [status, body, more] = url.startsWith(PREFIX) ? (refusalOf(one) ?? answer(one)) : [404, 'no such page'];
    response.writeHead(status, { 'content-type': 'application/json', ...more });
    response.end(typeof body === 'string' ? body : JSON.stringify(body));
  });
  return { base: `${origin}${PREFIX}`, heard };
}

function refusalOf({ method, body, headers }: Heard): Answer | undefined {
  if (headers.authorization !== `AppToken ${TOKEN}`) return [401, { code: 401, message: 'unauthorized' }];
  const isJson = headers['content-type'] === 'application/json; charset=utf-8';
  if (headers.accept !== 'application/json' || (method === 'POST' ? !isJson : body)) return [400, 'malformed'];
  return undefined;
}

export const success = (data: unknown): Answer => [200, { code: 0, message: 'success', data }];

/** A routes file with one capability, `pump.start` (a POST to `/pump/start`), at the given bases in this order. */
export function routesFile(bases: string[], access: Capability['access'], more: Partial<RoutesFile> = {}): RoutesFile {
  const ids = bases.map((_, at) => `e${at + 1}`);
  return {
    secrets: { NORTHBOUND_TOKEN: TOKEN },
    endpoints: bases.map(
      (base, at): Endpoint => ({
        id: ids[at]!,
        kind: 'direct',
        base,
        auth: { secretRef: 'NORTHBOUND_TOKEN' },
        priority: 10 * (at + 1),
      }),
    ),
    capabilities: [{ id: 'pump.start', access }],
    routes: [{ capabilityId: 'pump.start', endpointCandidates: ids, method: 'POST', path: '/pump/start' }],
    ...more,
  };
}
