// The back end of an environment that holds no code of its own. It also runs alone in a container, so it needs nothing
// but what Node 20 brings.
import fs from 'node:fs';
import http from 'node:http';
import path from 'node:path';

const {
  PORT = '21001',
  HOST = '127.0.0.1',
  APP_ID: appId = 'demo-app',
  APP_VERSION: version = '1.0.0',
  VM_ID: vm = 'local',
  STATE_DIR = '',
} = process.env;

const server = http.createServer((req, res) => {
  const pathname = (req.url ?? '/').split('?')[0];
  const [status, body] = reply(pathname);
  const text = JSON.stringify(body);
  res.writeHead(status, {
    'content-type': 'application/json; charset=utf-8',
    'content-length': Buffer.byteLength(text),
  });
  res.end(text);
});

function reply(pathname) {
  if (pathname === '/health') return [200, { ok: true, appId, version, vm, at: new Date().toISOString() }];
  if (pathname !== '/api/summary') return [404, { error: 'not_found', path: pathname, appId, version }];
  const metrics = {
    uptimeSec: Math.round(process.uptime()),
    rssMB: Math.round(process.memoryUsage.rss() / 1048576),
  };
  return [200, { appId, version, state: readState(), metrics }];
}

function readState() {
  if (!STATE_DIR) return null;
  try {
    return JSON.parse(fs.readFileSync(path.join(STATE_DIR, 'config.json'), 'utf8'));
  } catch {
    return null;
  }
}

function end() {
  server.close(() => process.exit(0));
  setTimeout(() => process.exit(0), 1500).unref();
}

process.on('SIGINT', end);
process.on('SIGTERM', end);
// Whoever started it as a child process has ended, and nobody else could stop it.
process.on('disconnect', () => process.exit(0));

server.listen(Number(PORT), HOST, () => {
  console.log(`[hello-app] ${appId}@${version} on http://${HOST}:${PORT} (vm=${vm})`);
});
