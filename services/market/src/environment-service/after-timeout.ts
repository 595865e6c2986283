import { readEnvironments } from './all-environments.ts';
import type { EnvironmentClient } from './client.ts';

/** What people read when no reply came in time: the work may have succeeded all the same, so it says what runs now. */
export async function stateAfterTimeout(environments: EnvironmentClient, vmIds: string[]): Promise<string> {
  const { data: vms } = await readEnvironments(environments);
  if (!vms) return '等待超时，无法确认环境现在运行的版本';
  const states = vms
    .filter(({ id }) => vmIds.includes(id))
    .map(({ name, id, status, appVersion }) =>
      status === 'running' ? `${name || id} 运行 v${appVersion}` : `${name || id} 未运行`,
    );
  return `等待超时，环境现在的状态：${states.join('、') || '已不存在'}`;
}
