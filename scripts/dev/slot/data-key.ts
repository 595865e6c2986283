import { devKeyFor, findKeyByHash, hashKey } from '#dataauth';
import { dataKey } from './environment.ts';

/**
 * The working copy's key comes from another ledger as a rule, and the slot's data service would refuse it: the services
 * then get one of the slot's own. A key that the developer has set stays.
 */
export async function withKnownKey(env: NodeJS.ProcessEnv): Promise<NodeJS.ProcessEnv> {
  const key = env.DATA_APIKEY?.trim();
  if (!key || process.env.DATA_APIKEY?.trim() || !env.DATA_BASE) return env;
  process.env.DATA_DIR = env.DATA_DIR; // names the ledger
  if (await findKeyByHash(hashKey(key))) return env;
  return { ...env, ...dataKey((await devKeyFor()) ?? key) };
}
