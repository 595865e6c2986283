import type { TestContext } from 'node:test';
import type { Page } from 'playwright-core';
import type { TestMarket } from '../market/market.ts';
import { openPage } from './browser.ts';

/** The environments' back office, in the browser of whoever has that session at the market. */
export async function openBackOffice(t: TestContext, market: TestMarket, token: string, view: string): Promise<Page> {
  const page = await openPage(t, `${market.url}/market/user/`);
  await page.context().addCookies([{ name: 'qz_user', value: token, url: market.url }]);
  await page.goto(`${market.url}/env/admin/#/${view}`);
  return page;
}
