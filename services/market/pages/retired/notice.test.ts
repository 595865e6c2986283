/*
 * Runs old addresses through `noticeFor` and compares where each leads, how it is written back and
 * whether the reader asked to stay.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { noticeFor } from './notice.ts';

test('each old address of the app centre leads to where its part is now', () => {
  // A null `href` means the page doesn't move on by itself, though its notice still carries a
  // link. `address` is the tidied form: `#reviews/` becomes `#/reviews`, and a deeper path is
  // dropped while its query stays.
  const cases: [opened: string, href: string | null, address: string, stays?: boolean][] = [
    ['/center', '/market/console/#/apps', '/center/'],
    ['/center/#/reviews', '/market/console/#/reviews', '/center/#/reviews'],
    ['/center/#reviews/', '/market/console/#/reviews', '/center/#/reviews'],
    ['/center/#/apps/pump-card', '/market/console/#/apps', '/center/#/apps/pump-card'],
    ['/center/#my', null, '/center/#/my'],
    ['/center/#/my/apps', null, '/center/#/my/apps'],
    ['/center/#/my/env', null, '/center/#/my/env'],
    ['/center/any/deeper?x=1', '/market/console/#/apps', '/center/?x=1'],
    ['/center/?stay=1', '/market/console/#/apps', '/center/?stay=1', true],
  ];
  for (const [opened, href, address, stays = false] of cases) {
    const notice = noticeFor(new URL(opened, 'http://market.example'));
    assert.deepEqual([notice.leads ? notice.action.href : null, notice.address, notice.stays], [href, address, stays]);
  }
});
