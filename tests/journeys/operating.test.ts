/*
 * Tests the operating guide by doing what it says. Settings, proxy configuration and commands are
 * cut out of its text, its addresses are replaced by those of the services started here, and the
 * first test then asks everything through a real nginx. The second takes the order of a backup
 * from the guide, makes a release in the middle of it and restores the copies. A change to the
 * guide's wording, code blocks or ports can therefore fail these tests with no program changed.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import fs from 'node:fs';
import type { IncomingMessage } from 'node:http';
import https from 'node:https';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { type TestContext, test } from 'node:test';
import { codeRoot } from '#common';
import { makeCertificates } from '../certificates.ts';
import { installDocker } from '../doubles/docker.ts';
import { startEngine } from '../doubles/engine.ts';
import { packApp, startEnvironments } from '../environments.ts';
import { startNginx } from '../nginx.ts';
import { asking, type ServiceName, startService } from '../service.ts';
import { freePort, needs, tempDir, until } from '../support.ts';

const GUIDE = fs.readFileSync(path.join(codeRoot, 'docs/operating.md'), 'utf8');
/** What the reader is told to write into a file, by how it begins. */
const example = (beginning: string): string =>
  [...GUIDE.matchAll(/```\w+\n(.*?)```/gs)].map(([, written]) => written!).find((one) => one.startsWith(beginning))!;

/** In the order in which each finds those that it names; with the port that the guide has for it. */
const SERVICES = { data: 18100, envsvc: 8095, release: 8093, market: 8091, web: 18300 };
/**
 * Both the engine is started with this device and the app's calls ask for it.
 */
const PUMP = 'S0708QR-DUV-03-04';
/** The test has neither keys nor containers. */
const CHANGED = {
  MARKET_SIGN_KEY: '',
  MARKET_TRUST_PUB: '',
  RELEASE_TRUST_PUB: '',
  RELEASE_ALLOW_UNSIGNED: '1',
  ENV_DRIVER: '',
  RELEASE_ADMIN_PASSWORD: 'password',
};

/**
 * Starts every service with the settings of the guide; the proxy will be at `port`. Gives a function that writes the
 * services' addresses into a text.
 */
async function startLine(t: TestContext, port: number): Promise<(written: string) => string> {
  // One block holds the files of all services, each headed by a line such as `# data.env`; after
  // the split a piece begins with the file's name, by which it is found below.
  const files = example('# data.env').split(/^# /m);
  const addresses: [string, string][] = [
    ['https://apps.line.example', `https://apps.line.example:${port}`],
    ['http://engine.line.example:9012', (await startEngine(t, { device: PUMP })).url],
  ];
  // Reads the list anew on each call, and the list grows with each started service, so the
  // function that is returned knows them all.
  const atTheirPorts = (written: string) =>
    addresses.reduce((now, [usual, real]) => now.replaceAll(usual, real), written);
  for (const [name, usual] of Object.entries(SERVICES)) {
    const file = atTheirPorts(files.find((one) => one.startsWith(`${name}.env`))!);
    // The key ends at the first `=`, so a value may hold more of them; lines of another form are
    // passed over.
    const settings = Object.fromEntries([...file.matchAll(/^(\w+)=(.*)$/gm)].map(([, key, value]) => [key, value]));
    // CHANGED comes last and so wins over what the guide sets.
    const { url } = await startService(t, name as ServiceName, { ...settings, ...CHANGED });
    addresses.push([`http://127.0.0.1:${usual}`, url]);
  }
  return atTheirPorts;
}

/** The key that the guide issues for published apps. */
async function issueKey(atTheirPorts: (written: string) => string): Promise<string> {
  // Matches up to the last quote on the line, which leaves the bare JSON of the guide's command.
  const [, terms] = /-d '(\{"appId":"published".*)'/.exec(GUIDE)!;
  const service = asking(atTheirPorts('http://127.0.0.1:18100'));
  // The guide's placeholders went into the settings as they stand, so the same text `<data>`
  // serves as the token here.
  const { body } = await service.send('POST', '/data/v1/keys', JSON.parse(terms!), { 'x-data-admin': '<data>' });
  return body.data.key;
}

const skip = needs('nginx').skip || needs('openssl').skip;

test('the guide’s settings and proxy lead to every service, and to nothing else', { skip }, async (t) => {
  const folder = tempDir(t);
  const { authority, certificate, key } = makeCertificates(folder, ['*.line.example']);
  // The services' settings hold the public address, so the proxy's port must be known before they
  // start; nginx itself starts last, because its configuration needs their addresses.
  const [plain, port] = [await freePort(), await freePort()];
  const atTheirPorts = await startLine(t, port);
  const appData = example('location = /cap/invoke').replace('<key of published apps>', await issueKey(atTheirPorts));
  // `$&` is the matched line itself, so the app's block is added after it. This happens inside
  // `atTheirPorts`, so that addresses in the added block are replaced too.
  const http = atTheirPorts(example('client_max_body_size').replace('server_name apps.line.example;', `$&\n${appData}`))
    .replaceAll('listen 80;', `listen 127.0.0.1:${plain};`)
    .replaceAll('listen 443 ', `listen 127.0.0.1:${port} `)
    .replace('/etc/ssl/line.example.pem', certificate)
    .replace('/etc/ssl/private/line.example.key', key);
  const log = path.join(folder, 'access.log');
  await startNginx(t, `access_log ${log};\n${http}`, plain);

  const ca = fs.readFileSync(authority);
  const ask = async (address: string, method = 'GET', body?: string | Buffer, headers = {}) => {
    const url = new URL(`https://${address}`);
    const origin = `https://${url.host}:${port}`;
    const reply = await new Promise<IncomingMessage>((resolve, reject) => {
      const asked = { method, headers: { host: `${url.host}:${port}`, origin, ...headers }, ca, servername: url.host };
      const place = { host: '127.0.0.1', port, path: url.pathname + url.search };
      https
        .request({ ...place, ...asked }, resolve)
        .on('error', reject)
        .end(body);
    });
    return { status: reply.statusCode, headers: reply.headers, text: await text(reply) };
  };
  const signIn = (address: string, password: string, headers = {}) => {
    const body = JSON.stringify({ username: 'admin', password });
    return ask(address, 'POST', body, { 'content-type': 'application/json', ...headers });
  };

  // Following the redirect would lead to a name that exists only inside this test, so the redirect
  // itself is looked at.
  const insecure = await fetch(`http://127.0.0.1:${plain}/market/`, { redirect: 'manual' });
  assert.match(insecure.headers.get('location')!, /^https:/);
  const { headers } = await ask('market.line.example/market/');
  assert.match(String(headers['content-security-policy']), /frame-ancestors 'self'/);
  // The text tells who answered: `not_found` is a service's own 404, while the word nginx means
  // that the proxy didn't pass the path on.
  for (const [address, status, said] of [
    ['market.line.example/market/api/v1/health', 200, /davudov-market/],
    ['market.line.example/data/v1/health', 200, /davudov-data/],
    ['release.line.example/release/api/v1/health', 200, /davudov-release/],
    ['env.line.example/env/health', 200, /"ok"/],
    ['env.line.example/env/vms', 404, /nginx/],
    ['apps.line.example/market/run/none/', 404, /not_found/],
    ['apps.line.example/market/user/', 404, /nginx/],
  ] as const) {
    const reply = await ask(address);
    assert.equal(reply.status, status, address);
    assert.match(reply.text, said, address);
  }

  // The app sends no key; the proxy's block for this path holds the one issued above. Gives the
  // status and the one word that matters in the reply.
  const callFromApp = async (capId: string) => {
    const body = JSON.stringify({ capId, params: { deviceCode: PUMP, propertyCode: 'APumpStartStopControl' } });
    const reply = await ask('apps.line.example/cap/invoke', 'POST', body, { 'content-type': 'application/json' });
    return [reply.status, /WaterLevel|out_of_scope/.exec(reply.text)?.[0]];
  };
  // The same key and device both times: reading is allowed, setting a value is outside the key's
  // scope.
  assert.deepEqual(await callFromApp('device_get_properties'), [200, 'WaterLevel']);
  assert.deepEqual(await callFromApp('device_set_property'), [403, 'out_of_scope']);

  const visit = await ask('web.line.example/login?token=<web>');
  // The proxy speaks plain HTTP to the services, so `Secure` shows that they know of the https
  // outside.
  assert.match(String(visit.headers['set-cookie']), /davudov_web=.*; Secure/i);
  // The visit above had the token in its query, so it would stand in the log by now.
  assert.doesNotMatch(fs.readFileSync(log, 'utf8'), /token=/);
  const console = 'market.line.example/market/api/v1/console/login';
  const signedIn = await signIn(console, '<first password of admin>');
  assert.equal(signedIn.status, 200, signedIn.text);
  assert.match(String(signedIn.headers['set-cookie']), /qz_admin=.*; Secure/i);
  // Sent at once, so which of the twenty are refused depends on their arrival; one is enough.
  const guesses = await Promise.all(Array.from({ length: 20 }, () => signIn(console, 'wrong')));
  assert.ok(
    guesses.some(({ status }) => status === 429),
    'guessing is slowed down',
  );

  // Nine characters of three bytes, 1100 times, are 29,700 bytes; with the JSON around them and in
  // base64 the header has 39,636 characters. That is beyond the default limits of both nginx and
  // Node, so the whole way has to allow for it.
  const notes = '修复了水泵的读数。'.repeat(1100);
  const upload = await ask('release.line.example/release/api/v1/admin/releases/1.2.0-dev.1', 'PUT', Buffer.from('MZ'), {
    'x-release-token': '<releases>',
    'x-release-filename': 'setup.exe',
    'x-release-meta': Buffer.from(JSON.stringify({ actor: 'lead', notes })).toString('base64'),
  });
  assert.equal(upload.status, 201, upload.text);
  const locked = [];
  // Each guess claims another address. Were that header believed, no address would have more than
  // one guess; the sixth must be refused all the same.
  for (let n = 1; n <= 6; n++) {
    const reply = await signIn('release.line.example/release/api/v1/auth/login', 'wrong', {
      'x-forwarded-for': `10.0.0.${n}`,
    });
    locked.push(reply.status);
  }
  assert.equal(locked.at(-1), 429, 'an invented address doesn’t help');
});

test('after a backup that was made during a release, an app runs the version that its record names', async (t) => {
  const docker = await installDocker(t);
  const service = await startEnvironments(t, docker.env);
  const { id } = await service.create({ appId: 'pump' });
  const release = async (version: string) => {
    const body = { version, artifact: packApp(t, version) };
    assert.equal((await service.ask('POST', `/env/vms/${id}/release`, body)).status, 200);
  };
  await release('1.0.0');

  // Takes the rest of the guide's archive command, up to the closing backquote: the folders in the
  // order in which they are packed.
  const [, listed] = /tarnello\.tgz \\\n([^`]+)/.exec(GUIDE)!;
  const places = { 'opt/davudov-env': docker.root, 'opt/tarnello/services/var': `${service.folder}/services/var` };
  // The folder that the guide names earlier comes first.
  const inOrder = Object.entries(places).sort(([one], [next]) => listed!.indexOf(one) - listed!.indexOf(next));
  const copy = ([, folder]: [string, string]) => fs.cpSync(folder, `${folder}.backup`, { recursive: true });
  copy(inOrder[0]!);
  // Falls between the two copies, so the first holds the state of 1.0.0 and the second that of
  // 1.1.0. Whether they still fit together depends on the guide's order.
  await release('1.1.0');
  copy(inOrder[1]!);

  // The service stops before its folders are exchanged, and the containers go too: one left
  // running could answer below without anything having been restored.
  await service.kill();
  for (const name of docker.running()) execFileSync('docker', ['rm', '-f', name], { env: docker.env });
  for (const folder of Object.values(places)) {
    // A folder can't be renamed onto one that still has content, so the present one goes first.
    fs.rmSync(folder, { recursive: true });
    fs.renameSync(`${folder}.backup`, folder);
  }
  const { ask } = await service.restart();
  const { port, appVersion } = (await ask('GET', `/env/vms/${id}`)).body.data;
  const answer = await until('the app', async () => {
    const reply = await fetch(`http://127.0.0.1:${port}/`).catch(() => null);
    return reply && ((await reply.json()) as { says: string });
  });
  // Compared with the restored record and not with a fixed version: either version is right as
  // long as record and app agree.
  assert.equal(answer.says, appVersion);
});
