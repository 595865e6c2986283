/*
 * Checks `whoAsks` against hand-made requests that carry just what it reads: headers and the
 * socket's remote address. The first test asks from this machine and runs each case twice, with
 * the port of the client's pages and without it. The second asks from another address, where a
 * page is judged by the server's host name instead of by loopback.
 */
import assert from 'node:assert/strict';
import type { IncomingMessage } from 'node:http';
import { test } from 'node:test';
import { type Asker, whoAsks } from './local.ts';

const PAGES = 18090;
const NOTHING = { origin: undefined, referer: undefined, 'sec-fetch-site': undefined };

function asker(headers: Record<string, string | undefined>, pagesPort?: number, remoteAddress = '127.0.0.1'): Asker {
  const all = { host: '127.0.0.1:18080', ...headers };
  return whoAsks({ headers: all, socket: { remoteAddress } } as IncomingMessage, pagesPort);
}

test('a page is told from the user, whatever it keeps to itself', () => {
  // The last two columns differ just for other local pages: port 5000 is neither 18090 nor 18080,
  // which gives `local-page`, but `user` when no pages' port is known. `same-origin` outweighs a
  // referrer on 18090, while `cross-site` does not outweigh an origin there.
  const cases: [who: string, headers: Record<string, string>, asker: Asker, withoutPagesPort: Asker][] = [
    ['a program', {}, 'user', 'user'],
    ['an opened address', { 'sec-fetch-site': 'none' }, 'user', 'user'],
    ['the pages', { origin: 'http://127.0.0.1:18090' }, 'user', 'user'],
    ['the pages by another name', { origin: 'http://localhost:18090', 'sec-fetch-site': 'cross-site' }, 'user', 'user'],
    ['a picture in the pages', { referer: 'http://[::1]:18090/', 'sec-fetch-site': 'same-site' }, 'user', 'user'],
    ['another local page', { origin: 'http://127.0.0.1:5000' }, 'local-page', 'user'],
    ['its picture', { referer: 'http://localhost:5000/a' }, 'local-page', 'user'],
    ['its picture without a referrer', { 'sec-fetch-site': 'same-site' }, 'local-page', 'user'],
    ['an app', { origin: 'http://localhost:18080' }, 'own-page', 'own-page'],
    ['its read', { referer: 'http://127.0.0.1:18080/apps/a/file' }, 'own-page', 'own-page'],
    ['its read without a referrer', { 'sec-fetch-site': 'same-origin' }, 'own-page', 'own-page'],
    [
      'an app that goes back in its frame',
      { referer: 'http://127.0.0.1:18090/', 'sec-fetch-site': 'same-origin' },
      'own-page',
      'own-page',
    ],
    ['its form without a referrer', { origin: 'null', 'sec-fetch-site': 'same-origin' }, 'own-page', 'own-page'],
    ['a website', { origin: 'https://a.example' }, 'website', 'website'],
    ['its picture', { referer: 'https://a.example/' }, 'website', 'website'],
    ['its picture without a referrer', { 'sec-fetch-site': 'cross-site' }, 'website', 'website'],
    ['one that calls itself local', { origin: 'http://127.0.0.1.a.example:18090' }, 'website', 'website'],
    ['one whose name leads here', { host: 'a.example:18080' }, 'website', 'website'],
    ['a closed frame', { origin: 'null', 'sec-fetch-site': 'cross-site' }, 'website', 'website'],
    ['a file in an old browser', { origin: 'null' }, 'website', 'website'],
    ['nonsense', { referer: 'android-app://a' }, 'website', 'website'],
  ];
  for (const [who, headers, withPort, without] of cases) {
    const given = { ...NOTHING, ...headers };
    assert.deepEqual([asker(given, PAGES), asker(given)], [withPort, without], who);
  }
});

test('on a server that the network reaches, the pages lie at its own name', () => {
  const at = (page: string) => asker({ host: 'desk:18080', referer: page }, PAGES, '10.0.0.7');
  assert.deepEqual(
    ['http://desk:18090/', 'http://desk:18080/', 'http://127.0.0.1:18090/', 'http://a.example:18090/'].map(at),
    ['user', 'own-page', 'website', 'website'],
  );
});
