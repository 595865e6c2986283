import fs from 'node:fs';
import type { TestContext } from 'node:test';
import { sha256 } from '#common';
import type { VersionMeta } from '#contracts/market-apps';
import { putArtifact } from '../../services/market/src/store.ts';
import { installDocker } from '../doubles/docker.ts';
import { packApp, startEnvironments, type TestEnvironments, TOKEN } from '../environments.ts';
import { startMarket, type TestMarket } from './market.ts';
import { newVersion } from './versions.ts';

export interface Production {
  market: TestMarket;
  environments: TestEnvironments;
  /** A production environment of `pump`, which runs; gives its id. */
  produce(name: string): Promise<string>;
  /** Puts a package of the app `pump` into the market, which answers with its version once `code` has run. */
  publish(version: string, code?: string, more?: Partial<VersionMeta>): Promise<void>;
  /** What the app answers in each environment, in their order; null where nothing runs. */
  answers(): Promise<(string | null)[]>;
}

/**
 * The real market before the real environment service, which runs packages; `simulated` ones have versions alone, and
 * come up at once.
 */
export async function startProduction(
  t: TestContext,
  { simulated = false, settings = {} }: { simulated?: boolean; settings?: Record<string, string> } = {},
): Promise<Production> {
  const environments = await startEnvironments(t, simulated ? {} : (await installDocker(t)).env);
  const env = { MARKET_ENV_BASE: environments.url, MARKET_ENV_TOKEN: TOKEN };
  const market = await startMarket(t, { ...env, ...settings });
  return {
    market,
    environments,
    async produce(name) {
      const { id } = await environments.create({ name, appId: 'pump', envType: 'prod', confirmProd: true });
      await environments.ask('POST', `/env/vms/${id}/start`);
      return id;
    },
    async publish(version, code, more = {}) {
      const bytes = fs.readFileSync(packApp(t, version, code));
      const meta = newVersion({
        appId: 'pump',
        version,
        type: 'cs',
        status: 'published',
        publishedAt: new Date().toISOString(),
        sha256: sha256(bytes),
        manifest: { name: '泵', type: 'cs', description: '看泵' },
        ...more,
      });
      await putArtifact(market.dataRoot, meta, bytes);
    },
    async answers() {
      const { vms } = (await environments.ask('GET', '/env/vms')).body.data;
      const ask = async ({ port }: { port: number }) =>
        ((await (await fetch(`http://127.0.0.1:${port}/`)).json()) as { says: string }).says;
      return Promise.all(vms.map((vm: { port: number }) => ask(vm).catch(() => null)));
    },
  };
}
