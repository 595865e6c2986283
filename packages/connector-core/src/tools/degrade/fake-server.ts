/*
 * Runs a small HTTP server on the loopback address whose replies follow a mode that can be
 * switched while it runs. The mode and the request count live in the closure of `startFakeServer`,
 * shared by the request handler and the returned object.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';

type Mode = 'ok' | 'boom' | 'notcovered';

/** An endpoint that is well, breaks down or lacks a path, as the demonstration wants it. */
export interface FakeServer {
  origin: string;
  base: string;
  /** Requests received so far. */
  readonly hits: number;
  setMode(mode: Mode): void;
  close(): Promise<void>;
}

export async function startFakeServer(): Promise<FakeServer> {
  let mode: Mode = 'ok';
  let hits = 0;
  const server = createServer((request, response) => {
    hits++;
    // The request body is thrown away unread, so that it does not hold up the connection.
    request.resume();
    const [status, reply] = answerOf(mode, hits);
    const body = JSON.stringify(reply);
    // The length is counted in bytes, which differ from characters outside ASCII.
    const headers = { 'content-type': 'application/json; charset=utf-8', 'content-length': Buffer.byteLength(body) };
    response.writeHead(status, headers).end(body);
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system choose, and the chosen port is known only once the server listens.
  await once(server, 'listening');
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    origin,
    base: `${origin}/qx-hmi-service/v2`,
    // A getter, because a plain property would stay at the 0 it was created with.
    get hits() {
      return hits;
    },
    setMode(next) {
      mode = next;
    },
    async close() {
      server.close();
      // `close` alone waits for open connections, and a kept-alive one could hold it up.
      server.closeAllConnections();
      await once(server, 'close');
    },
  };
}

function answerOf(mode: Mode, hits: number): [status: number, body: object] {
  if (mode === 'boom') return [500, { code: 500, message: 'upstream_boom' }];
  if (mode === 'notcovered') return [404, { code: 404, message: 'no_route' }];
  // The request is counted before it is answered, so the first reply carries a total of 1 if it is
  // a good one.
  return [200, { code: 0, message: 'success', data: { total: hits, bySeverity: { notice: hits } } }];
}
