/*
 * Checks how the sign-in page reads its address: which targets are accepted as a way back and
 * which are dropped. Each test feeds a table of wanted targets to the parser, and a refused one
 * comes back empty or without a callback. Most refusals are near misses that differ from an
 * accepted target in one part, such as host, path, user part or port.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readVisit, safeLoopbackShell } from './address.ts';

const PAGE = 'http://market.example:8091/market/user/';
const visit = (query: string) => readVisit(new URL(`${PAGE}?${query}`));

test('only the frame page of a client on this machine is a way back', () => {
  // Text before an `@` is user information, so the fourth row really names another host. Port
  // 99999 is beyond the valid range and can't be parsed. Blanks around an accepted address are
  // trimmed.
  const cases: [wanted: string, found: string][] = [
    [' http://127.0.0.1:18090/shell.html?view=chat ', 'http://127.0.0.1:18090/shell.html?view=chat'],
    ['http://localhost/shell.html', 'http://localhost/shell.html'],
    ['http://evil.example/shell.html', ''],
    ['http://127.0.0.1@evil.example/shell.html', ''],
    ['http://boss:pw@127.0.0.1/shell.html', ''],
    ['http://127.0.0.1:18090/other.html', ''],
    ['http://127.0.0.1:18090/shell.html#x', ''],
    ['http://127.0.0.1:99999/shell.html', ''],
    ['javascript:alert(1)', ''],
  ];
  for (const [wanted, found] of cases) assert.equal(safeLoopbackShell(wanted), found, wanted);
});

test('after signing in nobody is led to another origin', () => {
  // URL parsing reads a backslash as a slash and drops tabs, so the third and fourth rows would
  // both lead to another host. The last row is refused although its own path is local.
  const cases: [wanted: string, found: string][] = [
    ['/env/admin/', 'http://market.example:8091/env/admin/'],
    ['//evil.example/x', ''],
    ['/\\evil.example', ''],
    ['/\t/evil.example', ''],
    ['https://evil.example/', ''],
    ['env/admin', ''],
    ['/x?to=http://evil.example', ''],
  ];
  for (const [wanted, found] of cases)
    assert.equal(visit(`redirect=${encodeURIComponent(wanted)}`).redirect, found, wanted);
});

test('a code goes to the client’s gateway, or to a page of the market', () => {
  const gateway = 'http://127.0.0.1:18080/auth/market-callback?return=http%3A%2F%2F127.0.0.1%3A18090%2Fshell.html';
  // The row with `..` resolves to a path under `/market/run/`, so the resolved path must decide,
  // not the text as given.
  const cases: [wanted: string, callback: string | undefined][] = [
    [gateway, gateway],
    ['http://127.0.0.1:18080/elsewhere', undefined],
    ['http://evil.example/auth/market-callback', undefined],
    ['http://a:b@127.0.0.1/auth/market-callback', undefined],
    ['/market/dev/', 'http://market.example:8091/market/dev/'],
    ['/market/run/pump-a/', undefined],
    ['/market/dev/../run/pump-a/', undefined],
    ['/env/apps/pump-a/', undefined],
    ['', undefined],
  ];
  for (const [wanted, callback] of cases) {
    const found = visit(`client=tarnello&redirect=${encodeURIComponent(wanted)}`);
    // `?.` turns a null callback into undefined, which is why the table says undefined while the
    // check after the loop expects null.
    assert.equal(found.callback?.href, callback, wanted);
  }
  // The same gateway address gives no callback under another client name.
  assert.equal(visit(`client=other&redirect=${encodeURIComponent(gateway)}`).callback, null);
  const { clientPage } = visit(`client=tarnello&redirect=${encodeURIComponent(gateway)}`);
  // The client's page is taken from the `return` parameter inside the gateway address, decoded
  // once more.
  assert.equal(clientPage, 'http://127.0.0.1:18090/shell.html');
});
