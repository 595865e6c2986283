import fs from 'node:fs';
import path from 'node:path';
import type { TestContext } from 'node:test';
import { toolIn } from '../../services/market/tools/tools.fixture.ts';
import { type ReviewMarket, startReviews } from '../market/reviews.ts';
import { tempDir } from '../support.ts';

export interface Journey extends ReviewMarket {
  /** Where keys lie in `keys/`, and the tools are run. */
  folder: string;
  /** A gateway with these settings knows the market and installs what it has signed. */
  client: Record<string, string>;
}

/** Market, data and environment service as an operator sets them up, with keys made by the tool. */
export async function startJourney(t: TestContext, settings: Record<string, string> = {}): Promise<Journey> {
  const folder = tempDir(t);
  await toolIn(folder)('market-keygen', '--out keys');
  const [trust, key] = ['public', 'private'].map((name) => path.join(folder, `keys/${name}.pem`)) as [string, string];
  const services = await startReviews(t, { MARKET_TRUST_PUB: trust, MARKET_SIGN_KEY: key, ...settings });
  return { ...services, folder, client: { MARKET_BASE: services.market.url, APP_UPDATE_TRUST_PUB: trust } };
}

export function write(folder: string, files: Record<string, string | object>): void {
  for (const [name, content] of Object.entries(files)) {
    const file = path.join(folder, name);
    fs.mkdirSync(path.dirname(file), { recursive: true });
    fs.writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content));
  }
}
