/*
 * Starts a data service, an environment service and a market that is told how to reach both, then
 * has the market issue a data key for `pump-a`. A test takes a version through `upload`, `submit`
 * and `review`, in that order. `upload` writes straight into the market's store and `stored` reads
 * from it, while the two steps between go over HTTP with the administrator's token.
 */
import type { TestContext } from 'node:test';
import type { VersionMeta } from '#contracts/market-apps';
import { readMeta } from '../../services/market/src/store.ts';
import { installDocker } from '../doubles/docker.ts';
import { startEnvironments, type TestEnvironments, TOKEN } from '../environments.ts';
import { startService, type TestService } from '../service.ts';
import { PUMPS } from './data.ts';
import { API, admin, startMarket, type TestMarket } from './market.ts';
import { publish } from './versions.ts';

/** What a manifest says that passes every gate, once its data is granted. */
export const manifest = {
  name: '水泵',
  description: '三号泵房的水位',
  author: '值班室',
  requestedCapabilities: ['device.list'],
  requestedScopes: [PUMPS],
};

export interface ReviewMarket {
  market: TestMarket;
  data: TestService;
  environments: TestEnvironments;
  /** The data key that `pump-a` was granted. */
  keyId: string;
  /** Puts a signed version of `pump-a` into the store, which nobody has submitted yet. */
  upload(meta?: Partial<VersionMeta>, files?: Record<string, string>): Promise<Buffer>;
  submit(version?: string): ReturnType<TestMarket['send']>;
  review(decision: 'approve' | 'reject', more?: object): ReturnType<TestMarket['send']>;
  stored(version?: string): Promise<VersionMeta | null>;
}

/** The real market between the real data service and an environment service that runs packages. */
export async function startReviews(t: TestContext, settings: Record<string, string> = {}): Promise<ReviewMarket> {
  const data = await startService(t, 'data', { DATA_ADMIN_TOKEN: 'data-token', DATA_INTERNAL_TOKEN: 'internal' });
  const environments = await startEnvironments(t, (await installDocker(t)).env);
  // Comes last of the three, because it needs the addresses of the other two; `settings` are
  // spread at the end and so replace any value here.
  const market = await startMarket(t, {
    DATA_BASE: data.url,
    DATA_ADMIN_TOKEN: 'data-token',
    DATA_GRANTS_URL: data.url,
    DATA_INTERNAL_TOKEN: 'internal',
    MARKET_ENV_BASE: environments.url,
    MARKET_ENV_TOKEN: TOKEN,
    ...settings,
  });
  const { body } = await market.send('POST', `${API}/app-keys`, { appId: 'pump-a', dataScopes: [PUMPS] }, admin);
  const keyId: string = body.keyId;
  const signed = { trusted: true, signature: 'ed25519', signatureB64: 'c2ln' } as const;
  return {
    market,
    data,
    environments,
    keyId,
    // `publish` would store the version as published, hence `dev`. `meta` wins over all of this:
    // `{ version: '1.1.0' }` changes the version alone, which `submit` and `stored` must then be
    // given too.
    upload: (meta, files) => publish(market, { status: 'dev', dataKeyId: keyId, manifest, ...signed, ...meta }, files),
    submit: (version = '1.0.0') => market.send('POST', `${API}/submissions`, { appId: 'pump-a', version }, admin),
    // Has no parameter for the version; another one goes in through `more`, as `{ version: '1.1.0'
    // }`.
    review: (decision, more = {}) =>
      market.send('POST', `${API}/review`, { appId: 'pump-a', version: '1.0.0', decision, ...more }, admin),
    stored: (version = '1.0.0') => readMeta(market.dataRoot, 'pump-a', version),
  };
}
