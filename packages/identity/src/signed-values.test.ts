/*
 * Checks signed values against signatures computed here with node:crypto, so a changed written
 * form shows up as a failure. Both ready forms and one defined here go through the same issue,
 * read and verify steps. Subjectless values, revocation and an absent key have tests of their own.
 */
import assert from 'node:assert/strict';
import { createHmac } from 'node:crypto';
import { test } from 'node:test';
import { type Claims, expiryFirst, type SignedForm, signedValues, subjectFirst } from '#identity';

const hmac = (text: string, encoding: 'hex' | 'base64url') => createHmac('sha256', 'key').update(text).digest(encoding);
/**
 * A minute ahead, so that calls that leave out `now` still find the values unexpired.
 */
const expiresAt = Date.now() + 60_000;

interface Pass extends Claims {
  level: string;
}

/** Any service may write its values in a form of its own. */
const tokenForm: SignedForm<Pass> = {
  write: ({ subject, level, expiresAt }) => ['head', btoa(JSON.stringify({ subject, level, expiresAt }))],
  read: ([head, payload]) => (head === 'head' ? JSON.parse(atob(payload!)) : null),
  encoding: 'base64url',
};

test('a value is good in its own form, under its own key and until its end', () => {
  const at = String(expiresAt);
  const name = Buffer.from('usr-王').toString('base64url');
  const pass = btoa(JSON.stringify({ subject: 'li', level: 'viewer', expiresAt }));
  // `subjectFirst` signs its parts joined by `|` although the value itself has dots; the other two
  // sign the dotted text.
  const cases: [SignedForm, Claims, string][] = [
    [expiryFirst, { subject: 'usr-王', expiresAt }, `${at}.${name}.${hmac(`${at}.${name}`, 'hex')}`],
    [subjectFirst, { subject: 'admin', expiresAt }, `admin.${at}.${hmac(`admin|${at}`, 'base64url')}`],
    [
      tokenForm as unknown as SignedForm,
      { subject: 'li', level: 'viewer', expiresAt } as Claims,
      `head.${pass}.${hmac(`head.${pass}`, 'base64url')}`,
    ],
  ];
  for (const [form, claims, expected] of cases) {
    const values = signedValues({ key: 'key', form });
    const value = values.issue(claims);
    assert.equal(value, expected);
    assert.deepEqual(values.read(value, expiresAt), claims);
    // `expiresAt` itself is the last good millisecond; one more and the value has expired.
    assert.deepEqual(values.verify(value, expiresAt + 1), { ok: false, reason: 'expired' });
    // The first two have no signature and are malformed; the others alter the signature or the
    // signed parts, so the comparison fails.
    for (const forged of ['', '.', value.slice(0, -1), value.replace('.', '..'), `${value}.x`, `9${value}`])
      assert.equal(values.read(forged), null, forged);
    assert.equal(signedValues({ key: 'other', form }).read(value), null);
  }
});

test('a value without a subject, as older ones are, is still good', () => {
  const values = signedValues({ key: 'key', form: expiryFirst });
  const at = String(expiresAt);
  // With one part before the signature, the form's `read` falls back to an empty subject.
  assert.deepEqual(values.read(`${at}.${hmac(at, 'hex')}`), { subject: '', expiresAt });
});

test('a revoked value is refused, and no other', () => {
  const values = signedValues({ key: 'key', form: subjectFirst });
  const [mine, yours] = ['me', 'you'].map((subject) => values.issue({ subject, expiresAt }));
  values.revoke(mine);
  // Revoking reads the value first, so this one fails its signature and is never recorded.
  values.revoke('me.forged');
  assert.deepEqual(values.verify(mine!), { ok: false, reason: 'revoked' });
  assert.equal(values.read(yours)?.subject, 'you');
});

test('without a key nothing is issued or accepted', () => {
  let key = '';
  // The key is asked for at each call, so the one set below takes effect on the same `values`.
  const values = signedValues({ key: () => key, form: subjectFirst });
  const unsigned = `me.${expiresAt}.${createHmac('sha256', '').update(`me|${expiresAt}`).digest('base64url')}`;
  // The key is looked at before signatures are compared, hence `no_key` and not `bad_signature`.
  assert.deepEqual(values.verify(unsigned), { ok: false, reason: 'no_key' });
  assert.throws(() => values.issue({ subject: 'me', expiresAt }));
  key = 'set later';
  assert.ok(values.read(values.issue({ subject: 'me', expiresAt })));
});
