/*
 * Runs real services on local ports and judges them from outside, by HTTP requests and by raw
 * sockets where timing or connection handling matters. Most tests get their service from `start`,
 * which stops it when the test ends, and then send a table of cases one after another. The order
 * of requests counts: logs, call records and folder contents gathered along the way are compared
 * afterwards. The last tests turn to listening, stopping and throughput.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import fs from 'node:fs';
import http, { createServer } from 'node:http';
import net from 'node:net';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { Refusal, sha256 } from '#common';
import {
  answer,
  createService,
  type Exchange,
  proxyRequest,
  RelayedRefusal,
  type RouteSpec,
  receiveFile,
  route,
  type ServiceOptions,
  staticFolder,
} from '#server';
import { asking } from '#tests/service';
import { serve, tempDir, until } from '#tests/support';

/**
 * A refusal's reason appears under `error`. An undefined `detail` vanishes in `JSON.stringify`, so
 * the cases below name it only where the refusal carries one.
 */
const envelope: ServiceOptions['envelope'] = {
  success: (data) => ({ ok: true, data }),
  refusal: ({ reason, message, detail }) => ({ error: reason, message, detail }),
};

/**
 * `options` is spread last, so a test can replace even the envelope or the statuses. Port 0 lets
 * the system pick a free port. `taken` gets 409 here to differ from the 400 of an unnamed reason.
 */
async function start(t: TestContext, routes: RouteSpec[], options: Partial<ServiceOptions> = {}) {
  const service = createService({ routes, envelope, statuses: { taken: 409 }, ...options });
  const running = await service.listen({ port: 0 });
  t.after(() => running.stop());
  return { ...running, ...asking(running.url) };
}

test('a route gives data, an answer of its own or a refusal, and each service its form', async (t) => {
  const logged: unknown[] = [];
  // Its refusal body is nothing but the status, so `/own` shows two things at once: the route's
  // form was used, and its 423 won over the service's 409.
  const other = { ...envelope, refusal: ({ status }: { status: number }) => ({ code: status }) };
  // Errors are thrown and everything else is returned, so one helper serves both ways in which a
  // handler can finish.
  const say = (what: unknown) => () => {
    if (what instanceof Error) throw what;
    return what;
  };
  const service = await start(
    t,
    [
      route('GET', '/data', {}, say([1])),
      route('GET', '/made', {}, say(answer({ status: 201, data: 1, headers: { 'x-made': 'yes' } }))),
      route('GET', '/bare', {}, say(answer({ status: 202, body: 'text' }))),
      route('GET', '/taken', {}, say(new Refusal('taken', '已有', { by: 'x' }))),
      route('GET', '/relayed', {}, say(new RelayedRefusal(423, 'taken', '锁定'))),
      route('GET', '/own', { envelope: other, statuses: { taken: 423 } }, say(new Refusal('taken', ''))),
      route('GET', '/fault', {}, say(new Error('secret path'))),
      route('GET', '/platform', {}, say({ __error: { code: 4404, message: 'gone' } })),
      route('GET|HEAD', '/files/:kind/*rest', {}, ({ params }) => params),
      route('GET', /^\/v(?<major>\d+)$/, {}, ({ params }) => params),
      route('*', '/any', {}, ({ req }) => req.method),
    ],
    {
      // Both callbacks write to one list. A fault leaves two entries, first its text and then the
      // reason of the refusal made from it; a request that succeeds leaves `undefined`.
      onFault: (fault) => logged.push(String(fault)),
      onReply: ({ refusal }: Exchange) => logged.push(refusal?.reason),
    },
  );
  // In the `/files` case `:kind` is decoded, so `a%20b` becomes `a b`, whereas `*rest` keeps
  // `d%2Fe` as sent: decoded, its slash would look like a separator.
  const cases: [string, string, number, unknown][] = [
    ['GET', '/data?x=1', 200, { ok: true, data: [1] }],
    ['GET', '/made', 201, { ok: true, data: 1 }],
    ['GET', '/bare', 202, 'text'],
    ['GET', '/taken', 409, { error: 'taken', message: '已有', detail: { by: 'x' } }],
    ['GET', '/relayed', 423, { error: 'taken', message: '锁定' }],
    ['GET', '/own', 423, { code: 423 }],
    ['GET', '/platform', 403, { code: 0, message: 'gone', errorCode: 4404, errorMessage: 'gone' }],
    ['GET', '/files/a%20b/c/d%2Fe', 200, { ok: true, data: { kind: 'a b', rest: 'c/d%2Fe' } }],
    ['HEAD', '/files/a/b', 200, ''],
    ['GET', '/v12', 200, { ok: true, data: { major: '12' } }],
    ['DELETE', '/any', 200, { ok: true, data: 'DELETE' }],
    ['POST', '/data', 405, { error: 'method_not_allowed', message: '该路径不支持 POST' }],
    ['GET', '/none/', 404, { error: 'not_found', message: '未映射路径：GET /none/' }],
    ['GET', '/fault', 500, { error: 'internal_error', message: '服务器内部错误（详情见服务端日志）' }],
  ];
  for (const [method, target, status, body] of cases) {
    const reply = await service.send(method, target);
    assert.deepEqual([reply.status, reply.body], [status, body], `${method} ${target}`);
  }
  assert.equal((await service.send('POST', '/data')).headers.get('allow'), 'GET');
  // The last four entries come from three requests: `/none/`, then `/fault` with its two, then the
  // extra POST just above. Moving those requests changes this list.
  assert.deepEqual(logged.slice(-4), ['not_found', 'Error: secret path', 'internal_error', 'method_not_allowed']);
});

test("every service has the icon for the browser's tab, whoever else it lets in", async (t) => {
  // It refuses every request that reaches it. The icon still arrives because it is sent before
  // `before` runs; a POST to the same path gets that far, and `forbidden`, which has no status
  // here, becomes 400.
  const before = () => {
    throw new Refusal('forbidden', '');
  };
  const { url } = await start(t, [], { before });
  const icon = await fetch(`${url}/favicon.ico`);
  assert.deepEqual([icon.status, icon.headers.get('content-type')], [200, 'image/png']);
  assert.match(Buffer.from(await icon.arrayBuffer()).toString('latin1'), /^\x89PNG/);
  assert.equal((await fetch(`${url}/favicon.ico`, { method: 'POST' })).status, 400);
});

test('a body is read as its route says, after its caller was admitted, and never beyond its limit', async (t) => {
  const folder = tempDir(t);
  const seen: string[] = [];
  const member = () => {
    seen.push('caller');
    return { name: '王' };
  };
  const nobody = () => {
    throw new Refusal('taken', '');
  };
  const service = await start(t, [
    route('POST', '/json', { limit: 20 }, ({ body }) => body),
    route('POST', '/bytes', { body: 'bytes', caller: member }, ({ body, caller }) => [body.length, caller.name]),
    route('POST', '/refused', { caller: nobody }, () => seen.push('handled')),
    route('PUT', '/file', { body: 'stream' }, async ({ req }) => {
      // The limit equals the length of `big`, 3 << 20 or 3,145,728 bytes, so one copy just fits
      // and two are too many.
      const received = await receiveFile(req, folder, { limit: 3 << 20 });
      received.keep(path.join(folder, 'kept'));
      return [received.size, received.sha256];
    }),
  ]);
  const big = Buffer.alloc(3 << 20, 'x');
  // `/refused` is sent broken JSON on purpose: 409 instead of 400 shows that `caller` refused
  // before the body was parsed. An empty JSON body counts as an empty record.
  const cases: [string, string, unknown, number, unknown][] = [
    ['POST', '/json', '', 200, {}],
    ['POST', '/json', '{"a":[1]}', 200, { a: [1] }],
    ['POST', '/json', '{"a"', 400, 'invalid_json'],
    ['POST', '/json', big, 413, 'payload_too_large'],
    ['POST', '/bytes', 'ab', 200, [2, '王']],
    ['POST', '/refused', '{', 409, 'taken'],
    ['PUT', '/file', big, 200, [big.length, sha256(big)]],
    ['PUT', '/file', Buffer.concat([big, big]), 413, 'payload_too_large'],
  ];
  for (const [method, target, sent, status, expected] of cases) {
    const reply = await service.send(method, target, sent);
    assert.deepEqual([reply.status, reply.body.data ?? reply.body.error], [status, expected], `${method} ${target}`);
  }
  // One `caller` entry stems from the `/bytes` request, and `handled` is missing because the
  // refused route never reached its handler. The folder holds only `kept`, so the oversized upload
  // left nothing behind.
  assert.deepEqual([seen, fs.readdirSync(folder)], [['caller'], ['kept']]);

  const { port } = new URL(service.url);
  // Promises 100 bytes, sends four and breaks off. Destroying the request in the write callback
  // lets those bytes go out first; the empty error listener keeps the broken connection from
  // failing the test.
  const half = http.request({ port, method: 'PUT', path: '/file', headers: { 'content-length': 100 } });
  half.on('error', () => {});
  half.write('half', () => half.destroy());
  assert.equal((await service.send('PUT', '/file', 'whole')).status, 200);
  // The server notices the broken upload in its own time, so the folder is polled instead of being
  // checked once.
  await until('nothing is left of the broken upload', () => fs.readdirSync(folder).join() === 'kept');
});

test('whoever sends the whole body before reading gets to know why it was refused', async (t) => {
  const refusing = await start(t, [
    route('POST', '/json', {}, ({ body }) => body),
    route('POST', '/unread', { body: 'stream' }, () => {
      // Throws without touching the request, so the whole body is still unread when the reply is
      // written.
      throw new Refusal('taken', '');
    }),
  ]);
  const proxy = await start(t, [
    route('POST', /^/, { raw: true, body: 'stream' }, async ({ req, res }) => {
      await proxyRequest(req, res, new URL(req.url!, refusing.url));
    }),
  ]);
  // One chunk in chunked encoding: its size is hexadecimal, 100000 being 1,048,576, the same as 1
  // << 20. Eight of them exceed the usual limit of 1 MiB, hence 413 for `/json`.
  const piece = `100000\r\n${'x'.repeat(1 << 20)}\r\n`;
  for (const { port } of [refusing, proxy]) {
    for (const [target, status, connection] of [
      ['/json', 413, 'keep-alive'],
      ['/json', 413, 'close'],
      ['/unread', 409, 'keep-alive'],
      ['/unread', 409, 'close'],
    ]) {
      // Paused, the socket hands over no answer until `resume` is called below, which imitates a
      // client that reads only after sending everything.
      const line = net.connect(port, '127.0.0.1').pause();
      t.after(() => line.destroy());
      const headers = `host: a\r\nconnection: ${connection}\r\ntransfer-encoding: chunked`;
      line.write(`POST ${target} HTTP/1.1\r\n${headers}\r\n\r\n`);
      const body = `${piece.repeat(8)}0\r\n\r\n`;
      // Waits until the whole body has been handed over; a connection reset in the meantime makes
      // the write fail, and the test with it.
      await new Promise<void>((sent, failed) => line.write(body, (error) => (error ? failed(error) : sent())));
      const [answer] = await once(line.resume(), 'data');
      assert.match(String(answer), new RegExp(`^HTTP/1.1 ${status} `), `${port} ${target} ${connection}`);
      // The service holds back the requested close while a body is arriving, so this waits for the
      // close that `letGoBy` performs after the body is complete.
      if (connection === 'close') await once(line, 'close');
    }
  }

  // Announces 1,000,000,000 bytes and sends none of them. The answer must come anyway, and the
  // close follows once the service's 5000 ms of lingering are over, so this part takes about five
  // seconds.
  const slow = net.connect(refusing.port, '127.0.0.1');
  slow.write('POST /unread HTTP/1.1\r\nhost: a\r\ncontent-length: 1000000000\r\n\r\n');
  const [answer] = await once(slow, 'data');
  assert.match(String(answer), /^HTTP\/1.1 409 /);
  await once(slow, 'close'); // a browser reads the answer now, instead of sending for minutes
});

test('a folder is delivered without a way out of it', async (t) => {
  const folder = tempDir(t);
  fs.mkdirSync(path.join(folder, 'public/img'), { recursive: true });
  // Lies beside `public`, not in it. `..%2Fsecret` points here: an escaped slash is no separator
  // to the URL parser, and the `*name` parameter passes it on still escaped, so `staticFolder`
  // itself has to refuse it.
  fs.writeFileSync(path.join(folder, 'secret'), 'secret');
  fs.writeFileSync(path.join(folder, 'public/泵.css'), 'a{}');
  const deliver = staticFolder(path.join(folder, 'public'));
  const handle: RouteSpec['handle'] = ({ req, res, params }) => deliver(req, res, params.name!);
  const service = await start(t, [route('GET', '/assets/*name', { raw: true, statuses: { forbidden: 403 } }, handle)]);
  const cases: [string, number, string][] = [
    ['%E6%B3%B5.css', 200, 'a{}'],
    ['..%2Fsecret', 403, 'forbidden'],
    ['img', 404, 'not_found'],
    ['none', 404, 'not_found'],
  ];
  for (const [name, status, text] of cases) {
    const reply = await service.get(`/assets/${name}`);
    assert.deepEqual([reply.status, reply.body.error ?? reply.body], [status, text], name);
  }
  const part = await service.get('/assets/%E6%B3%B5.css', { range: 'bytes=1-1' });
  assert.deepEqual([part.status, part.body], [206, '{']);
  const etag = part.headers.get('etag')!;
  // The file has three bytes, so `bytes=1-99` is cut to 1-2. When `if-range` names another
  // version, the range is dropped and the whole file comes with 200.
  const rest = async (tag: string) => {
    const reply = await service.get('/assets/%E6%B3%B5.css', { range: 'bytes=1-99', 'if-range': tag });
    return [reply.status, reply.headers.get('content-range')];
  };
  assert.deepEqual(await rest(etag), [206, 'bytes 1-2/3']);
  assert.deepEqual(await rest('"of another version"'), [200, null]);
  // `if-none-match` compares weakly, so the tag with `W/` in front has to match as well.
  for (const tag of [etag, `W/${etag}`]) {
    assert.equal((await service.get('/assets/%E6%B3%B5.css', { 'if-none-match': tag })).status, 304, tag);
  }

  // Each line has six characters but ten bytes in UTF-8. The 6000 below counts characters of
  // decoded text, so it also shows that the text came through intact.
  fs.writeFileSync(path.join(folder, 'public/large.js'), '// 水泵\n'.repeat(1000));
  const coded = async (headers: Record<string, string>) => {
    const reply = await service.get('/assets/large.js', headers);
    return [reply.status, reply.headers.get('content-encoding'), reply.body.length];
  };
  assert.deepEqual(await coded({ 'accept-encoding': 'gzip, deflate, br' }), [200, 'gzip', 6000]);
  assert.deepEqual(await coded({ 'accept-encoding': 'identity' }), [200, null, 6000]);
  assert.deepEqual(await coded({ 'accept-encoding': 'gzip;q=0, br' }), [200, null, 6000]);
  // A range is delivered uncoded although gzip is accepted: three bytes of the file itself.
  assert.deepEqual(await coded({ 'accept-encoding': 'gzip', range: 'bytes=0-2' }), [206, null, 3]);
});

test('a service says when its port is taken, and stops although a connection stays open', async (t) => {
  const first = await start(t, [route('GET', '/', {}, () => 1)]);
  await assert.rejects(createService({ routes: [], envelope }).listen({ port: first.port }), { code: 'EADDRINUSE' });
  // No request is ever sent on this socket, so `stop` has to close it from the service's side, at
  // the latest after the default 3000 ms.
  const idle = net.connect(first.port, '127.0.0.1');
  await new Promise((resolve) => idle.once('connect', resolve));
  idle.on('error', () => {});
  const gone = new Promise((resolve) => idle.once('close', resolve));
  // `start` calls `stop` again after the test. That resolves too, since `server.close` also calls
  // back when the server is no longer running.
  await Promise.all([first.stop(), gone]);
});

test('a service that is told to stop waits for who has asked already, and no longer than it was told', async () => {
  const answer = Promise.withResolvers<string>();
  for (const [patienceMs, expected] of [
    [600_000, 200],
    [10, 'cut off'],
  ] as const) {
    // Settles once the handler runs. Stopping earlier could turn the request away before it counts
    // as under way.
    const asked = Promise.withResolvers<void>();
    const slow = route('GET', '/', {}, () => {
      asked.resolve();
      // The first round is answered after `stop` has begun and still gets 200. The second never
      // settles, so after 10 ms its connection is closed and `fetch` rejects. It can't share
      // `answer`, which is already resolved by then.
      return patienceMs > 10 ? answer.promise : new Promise(() => {});
    });
    const { url, stop } = await createService({ routes: [slow], envelope }).listen({ port: 0, patienceMs });
    const reply = fetch(url).then(
      ({ status }) => status,
      () => 'cut off',
    );
    await asked.promise;
    const stopped = stop();
    answer.resolve('done');
    assert.equal(await reply, expected);
    await stopped;
  }
});

test('a JSON route keeps more than half the rate of a bare server', async (t) => {
  const body = JSON.stringify({ ok: true, data: { level: 1.2 } });
  const bare = await serve(
    t,
    createServer((_, res) => res.writeHead(200, { 'content-type': 'application/json' }).end(body)),
  );
  // With equal priorities the table keeps the given order, so `/` is tried after a hundred routes
  // that don't match, and the search is part of what is measured.
  const { url } = await start(t, [
    ...Array.from({ length: 100 }, (_, n) => route('GET', `/other/${n}/:id`, {}, () => null)),
    route('GET', '/', {}, () => ({ level: 1.2 })),
  ]);
  const rates = { bare: 0, service: 0 };
  // Other tests run beside this one: the best of several rounds counts, and more of them where the machine is busy.
  for (let round = 0; round < 4 || (round < 40 && rates.service <= rates.bare / 2); round++) {
    rates.bare = Math.max(rates.bare, await rateOf(bare));
    rates.service = Math.max(rates.service, await rateOf(url));
  }
  t.diagnostic(`requests a second: ${Math.round(rates.service)} of ${Math.round(rates.bare)}`);
  assert.ok(rates.service > rates.bare / 2, JSON.stringify(rates));
});

/**
 * Sends 100 batches of eight requests over kept connections and gives requests a second: 800
 * requests in 400 ms make 800,000 / 400 = 2000.
 */
async function rateOf(url: string): Promise<number> {
  const agent = new http.Agent({ keepAlive: true, maxSockets: 8 });
  const ask = () =>
    new Promise((resolve, reject) => {
      // Unless the reply is consumed, `end` never comes and the socket doesn't return to the
      // agent.
      http.get(url, { agent }, (reply) => reply.resume().on('end', resolve)).on('error', reject);
    });
  const start = performance.now();
  for (let n = 0; n < 100; n++) await Promise.all(Array.from({ length: 8 }, ask));
  agent.destroy();
  return 800_000 / (performance.now() - start);
}
