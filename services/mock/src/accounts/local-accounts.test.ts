/*
 * Tests the local accounts through requests to a gateway that each test starts for itself, except
 * for one direct check of `isOpen`. Tests that need an administrator begin with `openOffice`,
 * which creates `ADMIN` and signs in. Where replies don't tell enough, the tests read or overwrite
 * the files in `var/users`.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { startGateway, type TestGateway } from '#tests/gateway';
import { isOpen } from './current.ts';

/**
 * The outer spaces belong to the password: the first test expects a login without them to fail.
 */
const ADMIN = { username: 'chief', password: ' pass word ' };

interface Office {
  gateway: TestGateway;
  /** Signs in and gives the header that says so. */
  as(account: object): Promise<{ 'x-davudov-token': string }>;
  chief: { 'x-davudov-token': string };
}

/**
 * Setup answers with the name alone, so a login has to follow before there is a token to send.
 */
async function openOffice(t: TestContext): Promise<Office> {
  const gateway = await startGateway(t);
  const as = async (account: object) => {
    const { body } = await gateway.send('POST', '/auth/login', account);
    return { 'x-davudov-token': body.data.token as string };
  };
  assert.deepEqual((await gateway.send('POST', '/auth/setup', ADMIN)).body.data, { username: 'chief' });
  return { gateway, as, chief: await as(ADMIN) };
}

/**
 * With `tokens` as the name this is the path of the session file.
 */
const usersFile = ({ install }: TestGateway, name = 'users') => path.join(install, `var/users/${name}.json`);

test('a fresh install has nobody; its first account is the administrator', async (t) => {
  const gateway = await startGateway(t);
  const fresh = (await gateway.get('/auth/status')).body.data;
  assert.deepEqual(fresh, {
    initialized: false,
    mode: 'key',
    currentUser: null,
    email: null,
    role: null,
    services: null,
    source: null,
    dataKey: false,
  });
  // Untrimmed, " a " would count as three characters and pass. The password has the six it needs,
  // so the refusal shows that the name is trimmed before it is counted.
  const weak = await gateway.send('POST', '/auth/setup', { username: ' a ', password: '123456' });
  assert.deepEqual(weak, { status: 400, body: { code: 4400, message: '用户名至少 2 位，密码至少 6 位' } });
  // Both setups start together, but the second to get at the file finds the first one's account.
  // Either may win, hence the sorting.
  const both = await Promise.all([1, 2].map(() => gateway.send('POST', '/auth/setup', ADMIN)));
  assert.deepEqual(both.map(({ status }) => status).sort(), [200, 409]);

  // A wrong password and an unknown name read the same, so the reply doesn't tell which names
  // exist. Names are case-sensitive: "Chief" is unknown.
  const wrong = { status: 401, body: { code: 4401, message: '用户名或密码不正确' } };
  assert.deepEqual(await gateway.send('POST', '/auth/login', { ...ADMIN, password: 'pass word' }), wrong);
  assert.deepEqual(await gateway.send('POST', '/auth/login', { ...ADMIN, username: 'Chief' }), wrong);
  const login = (await gateway.send('POST', '/auth/login', ADMIN)).body.data;
  // 32 random bytes make 64 hex digits.
  assert.match(login.token, /^[0-9a-f]{64}$/);
  const session = { 'x-davudov-token': login.token };
  assert.deepEqual((await gateway.get('/auth/me', session)).body.data, { username: 'chief', role: 'admin' });
  assert.equal((await gateway.get('/auth/status', session)).body.data.source, 'local');
  await gateway.send('POST', '/auth/logout', undefined, session);
  assert.equal((await gateway.get('/auth/me', session)).body.message, 'not_logged_in');

  // Covers the account file and what the gateway printed. The session file is left out, since
  // tokens are its keys.
  const stored = fs.readFileSync(usersFile(gateway), 'utf8') + gateway.output.join('\n');
  assert.ok(!stored.includes(ADMIN.password) && !stored.includes(login.token));
  // The mask drops the file type bits; what remains must be read and write for the owner alone.
  for (const name of ['users', 'tokens']) assert.equal(fs.statSync(usersFile(gateway, name)).mode & 0o777, 0o600);
});

test('administrators manage accounts, and one administrator always remains', async (t) => {
  const { gateway, as, chief } = await openOffice(t);
  const worker = { username: 'shift', password: 'secret1' };
  // Gives status, code and then the message of a refusal or the data of a success, whose code is
  // 0.
  const ask = async (who: object, method: string, target: string, body?: object) => {
    const reply = await gateway.send(method, `/auth/${target}`, body, { ...who });
    return [reply.status, reply.body.code, reply.body.code ? reply.body.message : reply.body.data];
  };
  // The steps build on each other, so their order matters. At first chief is the last
  // administrator and can't become a viewer, though setting the role it has already is fine. Once
  // shift is an administrator too, chief still can't delete its own account. `%73` is an encoded
  // "s", so that step shows that names in the path are decoded, while "Shift" finds nobody.
  const steps: [method: string, target: string, body: object | undefined, status: number, answer: unknown][] = [
    ['POST', 'users', { username: 'x', password: 'secret1' }, 400, '用户名至少 2 位'],
    ['POST', 'users', { username: 'shift', password: '12345' }, 400, '密码至少 6 位'],
    ['POST', 'users', { ...worker, role: 'owner' }, 400, '角色不合法'],
    ['POST', 'users', worker, 200, { username: 'shift', role: 'operator' }],
    ['POST', 'users', worker, 409, '用户名已存在'],
    ['POST', 'users/chief/role', { role: 'viewer' }, 400, '至少要保留一个管理员'],
    ['POST', 'users/chief/role', { role: 'admin' }, 200, { username: 'chief', role: 'admin' }],
    ['DELETE', 'users/chief', undefined, 400, '不能删除当前登录用户'],
    ['POST', 'users/Shift/role', { role: 'admin' }, 404, '用户不存在'],
    ['POST', 'users/%73hift/role', { role: 'admin' }, 200, { username: 'shift', role: 'admin' }],
    ['DELETE', 'users/chief', undefined, 400, '不能删除当前登录用户'],
    ['POST', 'users/shift/role', { role: 'viewer' }, 200, { username: 'shift', role: 'viewer' }],
    ['POST', 'users/shift/reset', { password: 'short' }, 400, '密码至少 6 位'],
    ['POST', 'users/shift/reset', { password: 'secret2' }, 200, { username: 'shift' }],
    ['POST', 'mode', { mode: 'open' }, 400, 'mode_must_be_local_or_key'],
    ['POST', 'mode', { mode: ' local ' }, 200, { mode: 'local' }],
  ];
  for (const [method, target, body, status, answer] of steps) {
    // A refusal's code is 4000 plus its status, so 409 comes with 4409.
    const expected = [status, status === 200 ? 0 : 4000 + status, answer];
    assert.deepEqual(await ask(chief, method, target, body), expected, `${method} ${target}`);
  }
  assert.equal((await gateway.get('/auth/mode')).body.data.mode, 'local');
  const { count, users } = (await gateway.get('/auth/users', chief)).body.data;
  // The exact list of keys proves that no field of the password hash goes out.
  assert.deepEqual([count, Object.keys(users[1])], [2, ['username', 'role', 'createdAt']]);

  // This login works only with the password that the reset step set.
  const shift = await as({ ...worker, password: 'secret2' });
  // A signed-in account without the role gets 403, a request without a session 401.
  assert.deepEqual(await ask(shift, 'GET', 'users'), [403, 4403, '需要管理员权限']);
  assert.deepEqual(await ask({}, 'POST', 'mode', { mode: 'key' }), [401, 4401, 'not_logged_in']);
  const change = (oldPassword: string, newPassword: string) =>
    ask(shift, 'POST', 'password', { oldPassword, newPassword });
  assert.deepEqual(await change('secret1', 'secret3'), [400, 4400, '原密码不正确']);
  // Five characters, though 15 bytes in UTF-8: the minimum of six counts characters.
  assert.deepEqual(await change('secret2', '五个字符呀'), [400, 4400, '新密码至少 6 位']);
  assert.deepEqual(await change('secret2', 'secret3'), [200, 0, { username: 'shift' }]);
  assert.equal((await ask(shift, 'GET', 'me'))[0], 200, 'the session outlives the old password');
});

test('whoever gets the name of a deleted account cannot be entered through its old sessions', async (t) => {
  const { gateway, as, chief } = await openOffice(t);
  const account = { username: 'shift', password: 'secret1' };
  await gateway.send('POST', '/auth/users', account, chief);
  const old = await as(account);
  await gateway.send('DELETE', '/auth/users/shift', undefined, chief);
  // The status takes the name from the session, which outlives the account; `/auth/me` needs the
  // account itself.
  assert.equal((await gateway.get('/auth/status', old)).body.data.currentUser, 'shift');
  assert.equal((await gateway.get('/auth/me', old)).status, 401);
  await gateway.send('POST', '/auth/users', { ...account, password: 'another' }, chief);
  // Creating the account again removed the sessions of that name. Without that, the old token
  // would now open the new account.
  assert.equal((await gateway.get('/auth/me', old)).status, 401);
});

test('a session ends after its last millisecond and leaves the file at the next login', async (t) => {
  const session = { username: 'chief', expiresAt: 1000 };
  assert.deepEqual([isOpen(session, 1000), isOpen(session, 1001)], [true, false]);
  const { gateway, as } = await openOffice(t);
  // Replaces the whole file, so the session that `openOffice` opened is gone as well.
  fs.writeFileSync(usersFile(gateway, 'tokens'), JSON.stringify({ old: session, empty: null }));
  // An expired session, a null entry and a name that plain objects inherit: none may count as a
  // session.
  for (const token of ['old', 'empty', '__proto__']) {
    assert.equal((await gateway.get('/auth/me', { 'x-davudov-token': token })).status, 401, token);
  }
  // Signing in clears out the expired and the null entry, which leaves the new token alone in the
  // file.
  const { 'x-davudov-token': token } = await as(ADMIN);
  assert.deepEqual(Object.keys(JSON.parse(fs.readFileSync(usersFile(gateway, 'tokens'), 'utf8'))), [token]);
});

test('a damaged account file counts as none and is kept for repair', async (t) => {
  const { gateway } = await openOffice(t);
  // JSON cut off in the middle, as a broken write might leave it.
  fs.writeFileSync(usersFile(gateway), '{"users": [{"username"');
  assert.equal((await gateway.get('/auth/status')).body.data.initialized, false);
  assert.equal((await gateway.send('POST', '/auth/setup', { username: 'next', password: 'secret1' })).status, 200);
  // The new setup must not overwrite the damaged text: it stays, unchanged, in a file beside the
  // new one.
  const kept = fs.readdirSync(path.dirname(usersFile(gateway))).find((name) => name.includes('.damaged-'));
  assert.equal(fs.readFileSync(path.join(path.dirname(usersFile(gateway)), kept!), 'utf8'), '{"users": [{"username"');
});
