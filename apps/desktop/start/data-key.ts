import { describeError, textOf } from '#common';
import { askService } from '#contracts/ask-service';
import { marketBaseKey } from '#contracts/data-service';
import { keepDataKey, marketToken, resetServicesConfig, servicesConfig } from '#profile';
import type { Log } from './children.ts';

const CLAIM_LIMIT_MS = 8000;

/**
 * Makes the project's read-only data key known to the servers that are started next: the configured one, else the one
 * that the market gives to whoever is signed in there.
 */
export async function claimBaseKey(log: Log): Promise<void> {
  if (process.env.DATA_API_KEY) return;
  const { center, data } = servicesConfig();
  if (data.apiKey) return publish(data.apiKey, data.base);
  const token = marketToken();
  if (!token || !center.base) return;
  const headers = { 'x-davudov-token': token, accept: 'application/json' };
  const { data: found } = await askService(center.base, marketBaseKey, {}, null, {
    headers,
    timeoutMs: CLAIM_LIMIT_MS,
  });
  const key = textOf(found?.key);
  if (!key) return; // the pages tell the user what is missing
  try {
    keepDataKey(key, textOf(found?.environmentId));
  } catch (fault) {
    log('保存环境开发 KEY 失败（仅本次可用）:', describeError(fault));
  }
  publish(key, data.base);
  log('已领取环境开发 KEY（只读，已落盘）');
}

function publish(key: string, dataBase: string): void {
  process.env.DATA_API_KEY = key;
  process.env.DATA_APIKEY = key;
  if (dataBase) {
    process.env.DATA_BASE = dataBase;
    process.env.DAVUDOV_DATA_BASE = dataBase;
  }
  resetServicesConfig();
}
