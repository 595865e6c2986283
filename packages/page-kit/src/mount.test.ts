/*
 * Draws three keyed inputs with `mount` in a real browser and changes their order twice within one
 * script turn, to show that the redraws are gathered into one frame and that typing survives the
 * move.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { build } from 'esbuild';
import { codeRoot } from '#common';
import { openPage } from '#tests/browser/browser';

const PAGE = `
  import { html } from 'lit';
  import { repeat } from 'lit/directives/repeat.js';
  import { mount } from '#kit';
  const page = { ids: ['a', 'b', 'c'], draws: 0 };
  const row = (id) => html\`<input id=\${id}>\`;
  const redraw = mount(document.body, () => {
    page.draws++;
    return repeat(page.ids, (id) => id, row);
  });
  Object.assign(globalThis, { page, redraw });
`;

test('however much changes, a frame draws once, and whoever types in a row that moves goes on', async (t) => {
  const script = await build({ stdin: { contents: PAGE, resolveDir: codeRoot }, bundle: true, write: false });
  const page = await openPage(t, 'about:blank');
  await page.addScriptTag({ content: script.outputFiles[0]!.text });
  await page.locator('#c').fill('水泵');
  const draws = await page.evaluate(async () => {
    const { page, redraw } = globalThis as unknown as { page: { ids: string[]; draws: number }; redraw: () => void };
    const before = page.draws;
    for (const ids of ['cab', 'cabd']) {
      page.ids = [...ids];
      redraw();
    }
    // Frame callbacks run in the order they were asked for, so this one comes after the paint that
    // `redraw` scheduled, and the count is final.
    await new Promise((resolve) => requestAnimationFrame(resolve));
    return [before, page.draws];
  });
  assert.deepEqual(draws, [1, 2]);
  // Typed without another click, so it reaches row c, now the first, only if the focus is still
  // there.
  await page.keyboard.type(' 03-12');
  assert.equal(await page.locator('input').first().inputValue(), '水泵 03-12');
});
