import { once } from 'node:events';
import { type AddressInfo, connect, createServer } from 'node:net';

/** A base where nobody listens. A connection that begins at its port keeps other programs from taking it meanwhile. */
export async function findClosedBase(): Promise<string> {
  const server = createServer((end) => end.unref())
    .unref()
    .listen(0, '127.0.0.1');
  await once(server, 'listening');
  const holder = connect((server.address() as AddressInfo).port, '127.0.0.1').unref();
  await once(holder, 'connect');
  return `http://127.0.0.1:${holder.localPort}/qx-hmi-service/v2`;
}
