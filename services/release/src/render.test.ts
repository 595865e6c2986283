/*
 * Renders the landing page from made-up releases and searches the returned HTML for what must and
 * must not be there. The cases cover a page with history, hostile text, no release at all and
 * links into an object storage; the last one checks the size and date formatters apart from the
 * page.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { formatBytes, formatDate, renderLanding } from './render.ts';

/**
 * Spread last, more overrides the defaults, such as status or platform.
 */
const release = (version: string, more: object = {}) => ({
  version,
  status: 'published' as const,
  platform: 'win-x64',
  size: 5 << 20,
  sha256: 'ab'.repeat(32),
  publishedAt: null,
  ...more,
});

test('the page offers the current release alone, and shows the others as history', () => {
  const page = renderLanding({
    releases: [release('0.6.0'), release('0.5.0'), release('0.7.0-dev.1', { status: 'dev' })],
    current: release('0.5.0', { requirements: { ram: '16 GB' }, changelog: ['x', { type: '', text: 'y' }] }),
  });
  // 0.6.0 heads the list, yet all three links carry 0.5.0: an explicit current wins over the first
  // release.
  assert.deepEqual(
    [...page.matchAll(/href="\/release\/dl\/([^"]+)"/g)].map(([, version]) => version),
    Array(3).fill('0.5.0'),
  );
  assert.doesNotMatch(page, /0\.7\.0/);
  for (const text of ['已发布 2 个版本', '<dd>16 GB</dd>', '1.2 GB 可用空间', '<li>x</li><li>y</li>', '已归档']) {
    assert.ok(page.includes(text), text);
  }
});

test('nothing in a release can break out of the page', () => {
  const evil = `"><script>alert('x')</script>&`;
  const page = renderLanding({
    releases: [release(evil, { notes: evil, changelog: [{ type: evil, text: evil }], platform: evil, sha256: evil })],
    productName: evil,
    icp: evil,
    environmentId: evil,
  });
  // The one script tag left is the page's own module; a second would mean that a value went in
  // unescaped.
  assert.equal(page.match(/<script/g)?.length, 1);
});

test('before the first release there is nothing to download or verify', () => {
  const page = renderLanding();
  assert.match(page, /首个发布版正在评审中/);
  assert.doesNotMatch(page, /id="(history|verify)"|下载客户端/);
  assert.match(page, /href="#verify"/);
});

test('a page without the service leads to the object storage', () => {
  const { downloadBase, releases } = {
    downloadBase: 'https://get.example/',
    releases: [release('1.2.0', { file: 'a b.exe' })],
  };
  // Without a downloadKey the path is built from version and file, and the base loses its final
  // slash before /artifacts is added.
  assert.match(renderLanding({ downloadBase, releases }), /href="https:\/\/get.example\/artifacts\/1.2.0\/a%20b.exe"/);
});

test('sizes and dates are written for people', () => {
  assert.deepEqual([1023, 1024, 1024 ** 2, 1024 ** 3, undefined].map(formatBytes), [
    '1023 B',
    '1 KB',
    '1.0 MB',
    '1.00 GB',
    '0 B',
  ]);
  assert.deepEqual(['', 'soon', '2026-05-04T12:00:00.000Z'].map(formatDate), ['—', 'soon', '2026-05-04']);
});
