/*
 * Checks the model settings through the gateway's routes, with local servers in place of the
 * vendor and of a user's own endpoint. The tests write the settings files directly where they need
 * damaged or extra content, and otherwise save through `/config/runtime`. Settings and the fetched
 * model list outlive a single request, so many checks build on the saves and replies before them.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { startUpstream } from '#tests/doubles/upstream';
import { startGateway } from '#tests/gateway';
import { freePort } from '#tests/support';

const KEY = 'sk-0123456789abcdef';

test('models come from the vendor, and without it there is still a choice', async (t) => {
  const vendor = await startUpstream(t, { 'GET /models': { status: 500 } });
  const gateway = await startGateway(t, { MODEL_VENDOR_BASE: `${vendor.url}/` });
  const file = path.join(gateway.install, 'config', 'model.json');
  const list = async () => (await gateway.get('/models')).body.data;
  // Shortens a list to its ids and marks the current one with a star, as in `deepseek-flash*`.
  const ids = (data: { models: { id: string; current: boolean }[] }) =>
    data.models.map(({ id, current }) => `${id}${current ? '*' : ''}`);

  assert.deepEqual(ids(await list()), ['deepseek-flash*', 'deepseek-v4-pro']);
  assert.equal(vendor.requests.length, 0, 'nothing is asked without a key');
  fs.mkdirSync(path.dirname(file));
  // `vision` is the text 'true' on purpose: only a real boolean counts, so the settings below show
  // false. `_note` stands for fields that the gateway doesn't know and has to keep.
  fs.writeFileSync(file, JSON.stringify({ _note: 'kept', apiKey: KEY, vision: 'true', contextBudget: 64000 }));
  assert.equal((await list()).models.length, 2, 'the vendor fails');
  // The null and the record without an id are dropped. A known id gets its prepared label, while
  // an unknown one serves as its own label.
  vendor.replies['GET /models'] = { body: { data: [{ id: 'new-one' }, null, {}, { id: 'deepseek-flash' }] } };
  assert.deepEqual((await list()).models, [
    { id: 'new-one', label: 'new-one', desc: '', current: false },
    { id: 'deepseek-flash', label: 'DeepSeek Flash（默认，快）', desc: '通用对话，响应快', current: true },
  ]);
  assert.equal(vendor.requests.at(-1)!.headers.authorization, `Bearer ${KEY}`);
  vendor.replies['GET /models'] = { status: 500 };
  // The vendor fails again, yet the list fetched a moment ago is less than five minutes old and is
  // served without asking.
  assert.equal((await list()).models[0].id, 'new-one', 'the list is kept for a while');

  const choose = (model?: unknown) => gateway.send('POST', '/config/model', { model });
  assert.deepEqual((await choose(' ')).body, { code: 4400, message: 'model_required' });
  // The refusal names the vendor's list, not the built-in pair, so `deepseek-v4-pro` is absent.
  assert.deepEqual(await choose('old'), {
    status: 400,
    body: { code: 4400, message: 'unknown_model: old', available: ['new-one', 'deepseek-flash'] },
  });
  assert.deepEqual((await choose('new-one')).body.data, { model: 'new-one' });
  assert.equal(JSON.parse(fs.readFileSync(file, 'utf8'))._note, 'kept');
  // The file holds the key, so only its owner may read or write it; the mask strips the file type
  // from the mode.
  assert.equal(fs.statSync(file).mode & 0o777, 0o600);
  assert.deepEqual((await gateway.get('/config/model')).body.data, {
    model: 'new-one',
    baseUrl: '',
    hasApiKey: true,
    vision: false,
    contextBudget: 64000,
  });
});

// Saves the same key with two addresses in turn and looks at which server gets asked. The kept
// list belongs to one address, so each change of address leads to a new request.
test('the key of another endpoint reaches that endpoint alone, which says what can be chosen', async (t) => {
  const vendor = await startUpstream(t, { 'GET /models': { body: { data: [{ id: 'official' }] } } });
  const own = await startUpstream(t, { 'GET /v1/models': { body: { data: [{ id: 'in-house' }] } } });
  const gateway = await startGateway(t, { MODEL_VENDOR_BASE: vendor.url });
  const chosenFrom = async (baseUrl: string) => {
    await gateway.send('POST', '/config/runtime', { apiKey: KEY, baseUrl });
    return (await gateway.get('/models')).body.data.models.map(({ id }: { id: string }) => id);
  };
  assert.deepEqual(await chosenFrom(`${own.url}/v1`), ['in-house']);
  assert.equal(vendor.requests.length, 0);
  // The host is the vendor's, so the list is fetched from the vendor's base at `/models` and not
  // from below `/anthropic`.
  assert.deepEqual(await chosenFrom(`${vendor.url}/anthropic`), ['official']);
  // The name was on offer at the previous endpoint, but the choice is checked against the list of
  // the present one.
  assert.equal((await gateway.send('POST', '/config/model', { model: 'in-house' })).status, 400);
});

test('model, key and the limits of a turn are set field by field', async (t) => {
  const gateway = await startGateway(t, { DEEPSEEK_API_KEY: 'env-key-of-this-machine' });
  const config = (name: string) => path.join(gateway.install, 'config', name);
  const save = async (body: object) => (await gateway.send('POST', '/config/runtime', body)).body.data;
  // The key comes from the environment, and its mask shows the first and last four characters:
  // `env-key-of-this-machine` becomes `env-****hine`.
  const fresh = {
    provider: 'deepseek-official',
    model: 'deepseek-flash',
    baseUrl: '',
    hasApiKey: true,
    maskedKey: 'env-****hine',
    keySource: 'env',
    stallSeconds: 120,
    retries: 3,
  };
  assert.deepEqual((await gateway.get('/config/runtime')).body.data, fresh);

  fs.mkdirSync(config(''));
  fs.writeFileSync(config('model.json'), '{"apiKey":"sk-half');
  // The spaces around the key are cut off, and the empty fields fall back to the defaults. None of
  // this belongs in `runtime.json`, which therefore isn't created, while the broken `model.json`
  // is set aside.
  const saved = await save({ apiKey: ` ${KEY} `, model: '', provider: '' });
  assert.deepEqual(saved, { ...fresh, maskedKey: 'sk-0****cdef', keySource: 'config' });
  assert.ok(!fs.existsSync(config('runtime.json')));
  assert.equal(fs.readdirSync(config('')).filter((name) => name.includes('.damaged-')).length, 1);

  // Eight characters are hidden whole, since four at each end would reveal them all; from nine on
  // the ends are shown. A value in angle brackets or an empty one counts as no saved key, so the
  // environment's shows again.
  const masks: [string, string, string][] = [
    ['12345678', '****', 'config'],
    ['123456789', '1234****6789', 'config'],
    ['<填这里>', fresh.maskedKey, 'env'],
    ['', fresh.maskedKey, 'env'],
  ];
  for (const [apiKey, maskedKey, keySource] of masks) {
    const view = await save({ apiKey });
    assert.deepEqual([view.maskedKey, view.keySource], [maskedKey, keySource], apiKey);
  }

  fs.writeFileSync(config('runtime.json'), '{"other":1}');
  // The rows build on each other and can't be reordered. Seconds are held within 15–1800 and
  // retries to at most 5, so 5 and 9 become 15 and 5. A number may come as text; 0 retries and the
  // word 'long' leave the earlier values standing.
  const limits: [object, number, number][] = [
    [{ stallSeconds: 5, retries: 9 }, 15, 5],
    [{ stallSeconds: '5000', retries: 0 }, 1800, 5],
    [{ retries: 2 }, 1800, 2],
    [{ stallSeconds: 'long' }, 1800, 2],
  ];
  for (const [body, stallSeconds, retries] of limits) {
    const view = await save(body);
    assert.deepEqual([view.stallSeconds, view.retries], [stallSeconds, retries], JSON.stringify(body));
  }
  assert.equal(JSON.parse(fs.readFileSync(config('runtime.json'), 'utf8')).other, 1);
});

// Saves settings and runs the test after each save. Fields that a call leaves out keep their saved
// values, so every probe starts from the endpoint and key of the one before.
test('the connection test tells whether the endpoint would answer a turn, and never the key', async (t) => {
  const endpoint = await startUpstream(t, { 'GET /v1/models': { body: { data: [{}, {}] } } });
  const question = 'POST /v1/messages';
  endpoint.replies[question] = { body: { type: 'message' } };
  const gateway = await startGateway(t);
  const probe = async (settings: object) => {
    await gateway.send('POST', '/config/runtime', settings);
    return (await gateway.send('POST', '/config/test', {})).body;
  };
  assert.deepEqual(await probe({ baseUrl: `${endpoint.url}/v1/` }), { code: 4400, message: 'no_api_key' });
  // The count is of entries as they came, so two empty records make 2.
  assert.deepEqual((await probe({ apiKey: KEY })).data, { ok: true, status: 200, models: 2 });
  const { model, max_tokens, tools } = endpoint.requests.at(-1)!.body;
  assert.deepEqual([model, max_tokens, tools.length], ['deepseek-flash', 1, 1], 'a small question, with tools');
  const busy = { ok: true, status: 200, models: 2 };
  const refused = (status: number, words: string) => ({
    ok: false,
    status,
    models: 2,
    error: `HTTP ${status} ${words}`,
  });
  // The status alone doesn't decide. A 429 for an account in arrears is a failure, while a 429 for
  // the rate passes as ok with status 200, as does a server still loading. An error under status
  // 200 sends the trial on to the completions address, which has no reply here and answers 404.
  // The key is masked even where the endpoint repeats it.
  const cases: [number, string, object][] = [
    [401, `Incorrect API key: ${KEY}`, refused(401, 'Incorrect API key: ****')],
    [404, "model 'deepseek-flash' not found", refused(404, "model 'deepseek-flash' not found")],
    [429, '您的账户已欠费', refused(429, '您的账户已欠费')],
    [200, 'Unexpected endpoint or method', refused(404, 'POST /v1/chat/completions')],
    [429, 'Rate limit reached', busy],
    [503, 'Loading model', busy],
  ];
  for (const [status, message, expected] of cases) {
    endpoint.replies[question] = { status, body: { error: { message } } };
    assert.deepEqual((await probe({})).data, expected);
  }
  // Nothing listens on a free port, so no answer comes: the status is 0 and no count of models is
  // given.
  assert.deepEqual((await probe({ baseUrl: `http://127.0.0.1:${await freePort()}` })).data, {
    ok: false,
    status: 0,
    error: 'ECONNREFUSED',
  });
  // `gpu-server:8000/v1` parses as a URL whose scheme is `gpu-server:`, so being parseable isn't
  // enough; the scheme itself has to be http or https.
  for (const baseUrl of ['127.0.0.1:8000', 'gpu-server:8000/v1']) {
    assert.match((await probe({ baseUrl })).data.error, /以 http:\/\/ 或 https:\/\/ 开头/);
  }
  // Goes back to a working address first, so that the next failure can only come from the key.
  await probe({ baseUrl: endpoint.url });
  // A line break can't stand in an HTTP header, so the request fails before it is sent. The error
  // is a fixed word, because the message of such an exception may quote the value.
  assert.deepEqual((await probe({ apiKey: 'sk-第一行\n第二行' })).data, {
    ok: false,
    status: 0,
    error: 'invalid_header',
  });
  assert.ok(!gateway.output.join('\n').includes('sk-'));

  fs.mkdirSync(path.join(gateway.install, 'dsh/bin'), { recursive: true });
  fs.writeFileSync(path.join(gateway.install, 'dsh/bin/dsh.js'), '');
  await probe({ apiKey: 'sk-\0-hidden' });
  // Looks for the part after the NUL, since JSON would write the NUL itself in escaped form and a
  // search for the whole key would miss it.
  assert.ok(!JSON.stringify(await gateway.get('/dsh/info')).includes('hidden'));
});
