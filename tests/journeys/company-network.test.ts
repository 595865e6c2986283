/*
 * Checks that the gateway and the web server reach a model and a market whose names only the proxy
 * resolves, under certificates of a private authority. Both services run locally, each with a TLS
 * port in front, and Squid maps their names to 127.0.0.1. The same variables are given to both
 * programs; at the end Squid's log must hold both names and no local address.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { codeRoot, networkSettings } from '#common';
import { makeCertificates, speakTls } from '../certificates.ts';
import { read } from '../chat.ts';
import { startEngine } from '../doubles/engine.ts';
import { modelScript, startModel } from '../doubles/model.ts';
import { startGateway } from '../gateway.ts';
import { startProgram, startService } from '../service.ts';
import { freePort, needs, tempDir, until } from '../support.ts';

/** A company's proxy, the only one who knows the names. Gives its address and what it was asked for so far. */
async function startSquid(t: TestContext, names: string[]) {
  const folder = tempDir(t);
  fs.chmodSync(folder, 0o777); // it works as a user of its own
  const port = await freePort();
  const log = path.join(folder, 'log');
  const settings = [
    `http_port 127.0.0.1:${port}`,
    `hosts_file ${folder}/hosts`,
    'http_access allow all',
    'cache deny all',
    'logformat asked %rm %ru',
    `access_log stdio:${log} asked`,
    `cache_log ${folder}/notes`,
    'pid_filename none',
    'shutdown_lifetime 0 seconds',
  ];
  fs.writeFileSync(path.join(folder, 'hosts'), names.map((name) => `127.0.0.1 ${name}\n`).join(''));
  fs.writeFileSync(path.join(folder, 'conf'), `${settings.join('\n')}\n`);
  // `-N` keeps Squid in the foreground as this very child, so that the kill below reaches it.
  const squid = spawn('squid', ['-N', '-f', path.join(folder, 'conf')], { stdio: 'ignore' });
  t.after(() => squid.kill('SIGKILL'));
  // Any reply will do, even an error page; as long as nothing listens, the fetch rejects and the
  // null makes `until` try again.
  await until('squid', () => fetch(`http://127.0.0.1:${port}`).catch(() => null));
  return { address: `127.0.0.1:${port}`, asked: () => fs.readFileSync(log, 'utf8') };
}

const skip = needs('squid').skip || needs('openssl').skip;

test('behind a company’s proxy and under its own authority, the ordinary variables suffice', { skip }, async (t) => {
  const names = ['model.metro.test', 'market.metro.test'];
  const [model, market, engine, squid] = await Promise.all([
    startModel(t),
    startService(t, 'market'),
    startEngine(t),
    startSquid(t, names),
  ]);
  const certificates = makeCertificates(tempDir(t), names);
  const [modelPort, marketPort] = [
    await speakTls(t, model.url, certificates),
    await speakTls(t, market.url, certificates),
  ];
  // One proxy variable is in capitals and has no scheme, the other is in small letters and has
  // one; both forms have to work.
  const given = {
    HTTP_PROXY: squid.address,
    https_proxy: `http://${squid.address}`,
    SSL_CERT_FILE: certificates.authority, // in place of the store in which the system keeps it
    MARKET_BASE: `https://market.metro.test:${marketPort}`,
  };
  // Chosen here and not left to `startGateway`, because DAVUDOV_MOCK has to name the same port.
  // MOCK_PORT below replaces the gateway's usual choice, as the test's settings come last.
  const port = await freePort();
  const gateway = await startGateway(t, {
    ...given,
    ...networkSettings(given),
    MOCK_PORT: String(port),
    DAVUDOV_MOCK: `http://127.0.0.1:${port}`,
    DAVUDOV_DSH_BIN: path.join(codeRoot, 'apps/agent/main.mjs'),
    DEEPSEEK_API_KEY: 'test-key',
    DEEPSEEK_BASE_URL: `https://model.metro.test:${modelPort}`,
    ENGINE_BASE: engine.url,
  });
  // The message itself carries the script for the model: first a call of `device_list`, then the
  // answer.
  const turn = read(gateway, '/chat/stream', { message: modelScript({ tool: 'device_list' }, '一台水泵') });
  assert.equal((await turn.see('done')).answer, '一台水泵');
  assert.match(String((await turn.see('tool_result')).result), /^共 \d+ 台设备/);
  const { services } = (await gateway.get('/services/health')).body.data;
  assert.equal(services.find(({ name }: { name: string }) => name === 'market').ok, true);

  const webPort = String(await freePort());
  const { PATH, TMPDIR } = process.env;
  // Here `given` goes in without `networkSettings`, which the gateway above got added: this
  // program is started through `scripts/run.mjs`.
  const env = { ...given, PATH, TMPDIR, HOME: gateway.userData, DAVUDOV_USERDATA: gateway.userData };
  const pages = startProgram(path.join(codeRoot, 'scripts/run.mjs'), env, codeRoot, ['scripts/serve-web.ts', webPort]);
  t.after(pages.kill);
  await pages.line(/^\[davudov-web\] http/);
  // Asked at the web server's own port, so a 200 means that it reached the market by its name,
  // through proxy and TLS.
  assert.equal((await fetch(`http://127.0.0.1:${webPort}/market/api/v1/health`)).status, 200);

  await Promise.all([gateway.stop(), pages.stop()]); // a line through the proxy is noted when it ends
  await until('the proxy’s notes', () => names.every((name) => squid.asked().includes(name)));
  // Calls to local services such as the engine have to go directly; one sent through the proxy
  // would show up here.
  assert.doesNotMatch(squid.asked(), /127\.0\.0\.1|localhost/);
});
