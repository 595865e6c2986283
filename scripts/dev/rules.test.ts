/*
 * Checks the orchestrator's rules by calling its functions directly: how options, slots and
 * service names are read, what environment a slot's services get, and which saved records count.
 * Tests that need files point `DAVUDOV_INSTALL_DIR` at a temporary folder, so that keys and
 * records come from there and not from the working copy.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { setEnv, tempDir } from '#tests/support';
import { parseArgs } from './commands/options.ts';
import { makeEnv } from './slot/environment.ts';
import { resolveTargets } from './slot/services.ts';
import { parseSlot, SLOTS } from './slot/slots.ts';
import { readState, stateFile } from './slot/state.ts';

test('options are read as people write them', () => {
  // Covers a value after a blank and after `=`, and a flag with a hyphen that becomes `keepData`.
  const { options, words } = parseArgs(['--slot', '2', '--only=mock,web', 'word', '--keep-data', '--force', '--open']);
  assert.deepEqual(options, { slot: '2', only: 'mock,web', keepData: true, force: true, open: true });
  assert.deepEqual(words, ['word']);
});

test('a slot is one of four, and never a guess', () => {
  // No slot given means 1, not 0.
  assert.deepEqual([undefined, '0', '3', 2].map(parseSlot), [1, 0, 3, 2]);
  // The empty text is here because `Number('')` is 0 and would pass for a slot.
  for (const wrong of ['4', '-1', '1.5', 'x', '', true] as const) {
    assert.throws(() => parseSlot(wrong), { message: new RegExp(`^槽位必须是 0–3（收到 ${wrong}）。`) });
  }
});

test('services are named in the order in which they start', () => {
  assert.deepEqual(resolveTargets(), ['mock', 'web']);
  // Blanks and empty entries fall away, and the two names stay as the caller ordered them. With
  // `all`, the next check expects the full list in its own order and `web` just once.
  assert.deepEqual(resolveTargets(' web, data,,'), ['web', 'data']);
  assert.equal(resolveTargets('web,all').join(), 'data,market,envsvc,release,relay,sim,mock,bff,web');
  // `toString` is a name that every plain object inherits, so a careless lookup would take it for
  // a service.
  assert.throws(() => resolveTargets('mock,foo,toString'), {
    message: '未知服务：foo, toString（可选：data, market, envsvc, release, relay, sim, mock, bff, web）',
  });
});

test('services are told of each other, and of nothing that does not run', (t) => {
  const folder = tempDir(t);
  // The blank `DATA_APIKEY` must count as unset. `CENTER_BASE` has a value to show that it stays
  // while the market is not active and is replaced once it is.
  const inherited = { DATA_BASE: undefined, CENTER_BASE: 'http://elsewhere', ENV_TOKEN: 'e', DATA_APIKEY: ' ' };
  setEnv(t, { ...inherited, DAVUDOV_INSTALL_DIR: folder, MARKET_ENV_TOKEN: undefined, DATA_API_KEY: 'another' });
  const keyFile = path.join(folder, 'var/data-key.json');
  fs.mkdirSync(path.dirname(keyFile));
  // Gives the values that slot 1's services see under these names, in the order asked.
  const told = (active: Parameters<typeof resolveTargets>[0], ...names: string[]) => {
    const env = makeEnv(1, new Set(resolveTargets(active)));
    return names.map((name) => env[name]);
  };
  assert.deepEqual(told('mock,web', 'DATA_BASE', 'CENTER_BASE', 'MARKET_ENV_TOKEN', 'DAVUDOV_MOCK'), [
    undefined,
    'http://elsewhere',
    undefined,
    'http://127.0.0.1:18400',
  ]);
  const addresses = ['DATA_BASE', 'CENTER_BASE', 'MARKET_BASE', 'MARKET_ENV_BASE', 'MARKET_ENV_TOKEN'];
  const [data, market, environments] = [18_420, 8111, 8115].map((port) => `http://127.0.0.1:${port}`);
  // The market's address is expected twice, since it goes by two names, and `e` is `ENV_TOKEN`
  // handed on as the market's token.
  assert.deepEqual(told('data,market,envsvc', ...addresses), [data, market, market, environments, 'e']);
  // A blank key in the file sets nothing, so the inherited `another` shows through; a real one
  // replaces it.
  for (const [text, key] of [
    ['{"key": " "}', 'another'],
    ['{"key": "k"}', 'k'],
  ] as const) {
    fs.writeFileSync(keyFile, text);
    assert.equal(told('data', 'DATA_API_KEY')[0], key);
  }
  // A key set by the developer beats the `k` still in the file, and goes out under both names.
  setEnv(t, { DATA_APIKEY: 'own' });
  assert.deepEqual(told('data', 'DATA_API_KEY', 'DATA_APIKEY'), ['own', 'own']);
});

test('no two slots write to one place', (t) => {
  setEnv(t, { DAVUDOV_INSTALL_DIR: tempDir(t) });
  const all = new Set(resolveTargets('all'));
  const [one, other] = [makeEnv(1, all), makeEnv(2, all)];
  // Inherited values are the same for both slots and prove nothing, so only what `makeEnv` added
  // or changed is compared.
  const added = Object.keys(one).filter((name) => one[name] !== process.env[name]);
  // `DAVUDOV_DSH_BIN` depends on what is installed on the machine and may rightly be the same for
  // both.
  const shared = added.filter((name) => one[name] === other[name] && name !== 'DAVUDOV_DSH_BIN');
  assert.deepEqual(shared, ['DAVUDOV_DEV']);
  const ports = Object.values(SLOTS).flatMap((slot) => Object.values(slot));
  // Four slots of nine ports make 36, and the set keeps that many only if no number occurs twice.
  assert.equal(new Set(ports).size, 36);
});

test('a record that is damaged or of another slot is none', (t) => {
  setEnv(t, { DAVUDOV_INSTALL_DIR: tempDir(t) });
  fs.mkdirSync(path.dirname(stateFile(1)), { recursive: true });
  // In turn: a text that breaks off, a record of slot 2 in slot 1's file, and services that are no
  // record.
  for (const text of ['{"slot": 1, "serv', '{"slot": 2, "services": {}}', '{"slot": 1, "services": 3}']) {
    fs.writeFileSync(stateFile(1), text);
    assert.equal(readState(1), null, text);
  }
});
