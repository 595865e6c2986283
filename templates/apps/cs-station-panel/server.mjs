// 泵站值守台的后端：托管页面、回答健康探测，并替页面调用能力接口。接口地址和数据密钥只留在这里。
import fs from 'node:fs';
import http from 'node:http';
import path from 'node:path';

const PORT = Number(process.env.PORT || 8080);
const HOST = process.env.HOST || '0.0.0.0';
const APP_ID = process.env.APP_ID || 'cs-station-panel';
const APP_VERSION = process.env.APP_VERSION || '1.0.0';
/**
 * Trailing slashes go, because '/cap/invoke' is appended later. An empty result means that no
 * interface is configured.
 */
const CAP_API_BASE = (process.env.CAP_API_BASE || '').replace(/\/+$/, '');
const DATA_API_KEY = process.env.DATA_API_KEY || '';

const FOLDER = import.meta.dirname;
const PAGES = ['index.html', 'detail.html'];
const LARGEST_BODY = 64 * 1024;
const CAPABILITY_LIMIT_MS = 10_000;
const STOP_LIMIT_MS = 1500;

/** 只托管这些类型：后端脚本、清单和说明不对外提供。 */
const SERVED = {
  '.html': 'text/html; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
};

class Failure extends Error {
  constructor(status, reason, hint) {
    super(reason);
    this.status = status;
    this.hint = hint;
  }
}

const server = http.createServer(async (req, res) => {
  try {
    await answer(req, res);
  } catch (error) {
    // A Failure brings its own status. Other errors, such as a SyntaxError from JSON.parse or a
    // fetch that timed out, have none and become 500 with their message as the reason.
    const { status = 500, message, hint } = error;
    sendJson(res, status, { ok: false, reason: message, ...(hint && { hint }) });
  }
});

async function answer(req, res) {
  const pathname = (req.url ?? '/').split('?')[0];
  const about = { ok: true, appId: APP_ID, version: APP_VERSION, type: 'cs' };
  // This must stand before the method check, which turns away whatever is neither GET nor HEAD.
  if (req.method === 'POST' && pathname === '/api/cap') return sendJson(res, 200, await askCapability(req));
  if (req.method !== 'GET' && req.method !== 'HEAD') {
    return sendJson(res, 405, { error: 'method_not_allowed', method: req.method });
  }
  if (pathname === '/health') {
    const capApi = CAP_API_BASE ? 'configured' : 'not_configured';
    return sendJson(res, 200, { ...about, pages: PAGES, capApi, at: new Date().toISOString() });
  }
  if (pathname === '/api/summary') return sendJson(res, 200, { ...about, pages: PAGES.length });
  sendFile(req, res, pathname);
}

async function askCapability(req) {
  // An empty body counts as {}. The second fallback is for the JSON text null, which parses well
  // but can't be destructured.
  const { capId, params } = JSON.parse((await readBody(req)) || '{}') ?? {};
  const id = String(capId ?? '').trim();
  if (!id) throw new Failure(400, 'capId_required');
  return { ok: true, capId: id, data: await callCapability(id, params ?? {}) };
}

/** 应用取数的唯一出口。 */
async function callCapability(capId, params) {
  if (!CAP_API_BASE) {
    throw new Failure(503, 'cap_api_not_configured', '设置 CAP_API_BASE（例如 http://127.0.0.1:18080）后重启本应用');
  }
  // The time limit also covers reading the reply's text below, not just the wait for its headers.
  const reply = await fetch(`${CAP_API_BASE}/cap/invoke`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', ...(DATA_API_KEY && { 'x-data-api-key': DATA_API_KEY }) },
    body: JSON.stringify({ capId, params }),
    signal: AbortSignal.timeout(CAPABILITY_LIMIT_MS),
  });
  const text = await reply.text();
  if (!reply.ok) throw new Failure(502, `capability_http_${reply.status}`, text.slice(0, 200));
  let result;
  try {
    result = JSON.parse(text);
  } catch {
    throw new Failure(500, 'capability_bad_json');
  }
  // Unwraps a reply of the form {data: …}; one without data, or with null there, is passed on
  // whole.
  return result?.data ?? result;
}

/** 过大的请求体读完即弃，这样对方还收得到答复。 */
async function readBody(req) {
  const pieces = [];
  let size = 0;
  for await (const piece of req) {
    // Pieces past the limit are counted but not kept, so memory stays bounded while the request is
    // read to its end.
    size += piece.length;
    if (size <= LARGEST_BODY) pieces.push(piece);
  }
  if (size > LARGEST_BODY) throw new Failure(500, 'body_too_large');
  return Buffer.concat(pieces).toString('utf8');
}

function sendFile(req, res, pathname) {
  // Decoding comes first, so that '%2e%2e' is seen as '..' by the check below. Leading slashes are
  // cut because path.resolve would take '/detail.html' for an absolute path and leave FOLDER; '/'
  // alone becomes index.html.
  const file = path.resolve(FOLDER, decodeURIComponent(pathname).replace(/^\/+/, '') || 'index.html');
  const below = path.relative(FOLDER, file);
  // Comparing the whole first segment refuses '../x' but allows a name like '..x'. On Windows the
  // relative path to another drive is absolute, hence the second test.
  const inside = below.split(path.sep)[0] !== '..' && !path.isAbsolute(below);
  const type = SERVED[path.extname(file).toLowerCase()];
  const served = inside && type && !file.includes('\0');
  // A name with a NUL makes statSync throw, which throwIfNoEntry doesn't prevent, so such names
  // are sorted out before. This script itself ends in .mjs, has no entry in SERVED and gets a 404.
  const stat = served ? fs.statSync(file, { throwIfNoEntry: false }) : undefined;
  if (!stat?.isFile()) return sendJson(res, 404, { error: 'not_found', path: pathname });
  res.writeHead(200, { 'content-type': type, 'content-length': stat.size, 'cache-control': 'no-store' });
  if (req.method === 'HEAD') return res.end();
  // The 200 and the length are already sent when reading fails, so cutting the connection is the
  // way left to show the failure.
  fs.createReadStream(file)
    .on('error', () => res.destroy())
    .pipe(res);
}

function sendJson(res, status, body) {
  const text = JSON.stringify(body);
  // The length counts bytes, not characters: a Chinese character takes three in UTF-8.
  res.writeHead(status, {
    'content-type': 'application/json; charset=utf-8',
    'content-length': Buffer.byteLength(text),
    'cache-control': 'no-store',
  });
  res.end(text);
}

server.listen(PORT, HOST, () => {
  // The port is read back from the server because PORT=0 lets the system choose one.
  console.log(`[cs-station-panel] ${APP_ID}@${APP_VERSION} on ${HOST}:${server.address().port}`);
});

for (const signal of ['SIGINT', 'SIGTERM']) {
  process.on(signal, () => {
    server.close(() => process.exit(0));
    // close waits for open connections, and this timer ends that wait after 1.5 seconds. Unref
    // keeps the timer itself from holding the process open.
    setTimeout(() => process.exit(0), STOP_LIMIT_MS).unref();
  });
}
