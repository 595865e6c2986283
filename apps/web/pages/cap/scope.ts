import { keyOwner } from '#contracts/data-service';
import { orDash } from '#kit';
import { dataMode } from '../cards/plane.ts';
import { $ } from '../client/index.ts';
import { api } from './key.ts';

const LOCAL = '本地过渡模式（未配置数据资产服务，无 DataAPIKEY 范围限制）';

/** Says what the key in use may reach. */
export async function loadScopeInfo(): Promise<void> {
  $('scope').textContent = (await dataMode()) === 'v1' ? await scopeText() : LOCAL;
}

async function scopeText(): Promise<string> {
  const { status, json } = await api(keyOwner);
  if (status !== 200 || !json?.data) {
    return `未获取授权范围（HTTP ${status}：${json?.message || '检查 DataAPIKEY 配置'}）`;
  }
  const { appId, environmentId, scopeText, capabilityScopes, apiScopes } = json.data;
  return [
    `授权身份：${orDash(appId)}`,
    `环境：${orDash(environmentId)}`,
    `数据域：${scopeText || '未授权'}`,
    `能力范围：${listed(capabilityScopes)}`,
    `接口范围：${listed(apiScopes)}`,
  ].join(' · ');
}

/** No list means no limit, and an empty one that nothing is allowed. */
function listed(scopes: string[] | null | undefined): string {
  if (!scopes) return '全部';
  return scopes.length ? scopes.join(', ') : '[]（全禁）';
}
