import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';

/**
 * An agent runtime that has nothing but its own pages. `WORKBENCH` chooses where it prints their address; `broken` ends
 * without one. A visitor is told how it was started, and after a request of `/close` the address is used up.
 */
const { WORKBENCH = 'stdout', DSH_HOME: home, DEEPSEEK_API_KEY: key } = process.env;
const start = { args: process.argv.slice(2), home, key, token: process.env.ENGINE_TOKEN, parent: process.ppid };
const token = `${process.pid}-${'x'.repeat(20)}_t`;
let open = true;

if (WORKBENCH === 'broken') {
  console.log('see http://example.org/?token=none and http://127.0.0.1/help');
  process.exit(1);
}

const server = createServer((req, res) => {
  if (req.url === '/close') open = false;
  else if (!open || req.url !== `/?token=${token}`) res.statusCode = 401;
  res.end(JSON.stringify(start));
});
server.listen(0, '127.0.0.1', () => {
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/?token=${token}`;
  const stream = WORKBENCH === 'stderr' ? process.stderr : process.stdout;
  stream.write(`open ${address.slice(0, -15)}`);
  setTimeout(() => stream.write(address.slice(-15)), 20);
});
