/*
 * Finds the icon that each HTML page names and lists the pages whose icon is not an accepted one.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { codeRoot } from '#common';

const PAGES = ['apps/web/public/*.html', 'services/*/{pages,public}/**/*.html'];

test('the tab shows the product’s icon on each page: its own, or the one that every service has', () => {
  const pages = fs.globSync(PAGES, { cwd: codeRoot });
  assert.ok(pages.length > 20);
  const icons = pages.map((page) => {
    const html = fs.readFileSync(path.join(codeRoot, page), 'utf8');
    // Browsers ask for `/favicon.ico` by themselves where a page names no icon.
    return [page, /<link rel="icon" href="([^"]*)"/.exec(html)?.[1] ?? '/favicon.ico'] as const;
  });
  // `/icon-tile.png` may end any path; the other two must match whole.
  const others = icons.filter(([, icon]) => !/(^\/favicon\.ico|\/icon-tile\.png|^brand\/icon\.svg)$/.test(icon));
  assert.deepEqual(others, []);
});
