import fs from 'node:fs';
import http from 'node:http';
import path from 'node:path';
import { pipeline } from 'node:stream';
import { fileURLToPath } from 'node:url';

const app = { appId: 'app', version: '1.0.0', entry: 'index.html' };

const env = process.env;
const port = Number(env.PORT || 8080);
const host = env.HOST || '0.0.0.0';
const appId = env.APP_ID || app.appId;
const version = env.APP_VERSION || app.version;

// Joined to the root first, so that an entry such as `../x` stays below this folder.
const entry = path.join(path.dirname(fileURLToPath(import.meta.url)), path.join('/', app.entry));
const folder = path.dirname(entry);

const TYPES = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
};

const server = http.createServer((request, response) => {
  const asked = request.url.split('?')[0];
  if (asked === '/health') {
    const at = new Date().toISOString();
    sendJson(response, 200, { ok: true, appId, version, vm: env.VM_ID || 'local', type: 'web', at });
  } else if (asked === '/api/summary') sendJson(response, 200, { appId, version, type: 'web', entry: app.entry });
  else sendFile(request, response, asked);
});

function sendFile(request, response, asked) {
  const found = fileFor(asked);
  if (!found) return sendJson(response, 404, { error: 'not_found', path: asked });
  const type = TYPES[path.extname(found.file).toLowerCase()] ?? 'application/octet-stream';
  response.writeHead(200, { 'content-type': type, 'content-length': found.size });
  if (request.method === 'HEAD') response.end();
  else pipeline(fs.createReadStream(found.file), response, () => {}); // a reader that went away is no fault
}

function fileFor(asked) {
  try {
    const file = asked === '/' ? entry : path.join(folder, decodeURIComponent(asked));
    const stat = fs.statSync(file);
    return file.startsWith(folder + path.sep) && stat.isFile() ? { file, size: stat.size } : null;
  } catch {
    return null; // no such file, or a path that can't be decoded
  }
}

function sendJson(response, status, body) {
  const text = JSON.stringify(body);
  const headers = { 'content-type': 'application/json; charset=utf-8', 'content-length': Buffer.byteLength(text) };
  response.writeHead(status, headers).end(text);
}

server.listen(port, host, () => console.log(`[vapp-web] ${appId}@${version} on ${host}:${server.address().port}`));

for (const signal of ['SIGINT', 'SIGTERM']) {
  process.on(signal, () => {
    server.close(() => process.exit(0));
    setTimeout(() => process.exit(0), 1500);
  });
}
