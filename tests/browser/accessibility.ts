import axe, { type RunOptions } from 'axe-core';
import type { Frame, Page } from 'playwright-core';

const CHECKED: RunOptions = {
  runOnly: ['wcag2a', 'wcag2aa', 'wcag21a', 'wcag21aa'],
  rules: {
    'label-content-name-mismatch': { enabled: false }, // some names are given, whatever stands beside them
    'scrollable-region-focusable': { enabled: false }, // browsers let the keyboard scroll them by themselves
  },
  resultTypes: ['violations'],
  iframes: false, // each is looked at by itself
};
/** The colours of an app's state are given. */
const PASSED_OVER = { exclude: ['.dock-badge'] };

/** While a button changes its colours, its words can't be told from it. */
const AT_REST = `{
  const sheet = new CSSStyleSheet();
  sheet.replaceSync('* { transition: none !important; }');
  document.adoptedStyleSheets.push(sheet);
}`;

/** What keeps people from a page as it stands now who listen to it, use the keyboard alone or see less. */
export async function barriersOn(page: Page): Promise<string[]> {
  await page.clock.resume().catch(() => {}); // the checker needs time to pass; a page that has just opened has no clock yet
  const found = await Promise.all(page.frames().map(barriersIn));
  return found.flat();
}

async function barriersIn(frame: Frame): Promise<string[]> {
  if (!(await frame.locator('link[href$="tokens.css"]').count())) return []; // an app's page is its maker's matter
  await frame.evaluate(AT_REST);
  await frame.evaluate(axe.source);
  // In the page, `axe` is the one that was just put there.
  const { violations } = await frame.evaluate(([where, what]) => axe.run(where, what), [PASSED_OVER, CHECKED] as const);
  return violations.flatMap(({ id, nodes }) => nodes.map(({ target, html }) => `${id}: ${target.join(' ')} ${html}`));
}

/** Loads the page anew, and gives what a screen reader says of its conversation by itself from then on. */
export async function listen(page: Page): Promise<() => Promise<string[]>> {
  await page.addInitScript(NOTE_WHAT_IS_READ);
  await page.reload();
  return () => page.evaluate<string[]>('read');
}

/** As a text: programs that know no page import this file too. */
const NOTE_WHAT_IS_READ = `{
  const read = (globalThis.read = []);
  const watcher = new MutationObserver((changes) => {
    for (const { target, addedNodes } of changes) {
      for (const node of target instanceof Text ? [target] : addedNodes) {
        const element = node instanceof Element ? node : node.parentElement;
        const region = element?.closest('[aria-live], [role="log"], [role="status"]');
        const text = node.textContent?.trim();
        if (text && region?.matches('[role="log"]:not([aria-live="off"])')) read.push(text);
      }
    }
  });
  watcher.observe(document, { subtree: true, childList: true, characterData: true });
}`;
