/*
 * Prints the two blocks that open the demo. The first is drawn from the connector's configuration,
 * catalogue and validation, the second from a health check that has to be awaited.
 */
import type { Connector } from '../../connector.ts';
import { formatDuration, renderTable } from '../../text.ts';
import { WRITE_FAILOVER_POLICY } from '../../types.ts';
import { heading } from '../lines.ts';
import { line, WIDTH } from './scenario.ts';

/** What the routes file says, before anything is asked. */
export function printOverview(connector: Connector): void {
  const { filePath, endpoints, writeFailoverPolicy, breaker } = connector.config;
  const { stats } = connector.catalog();
  const { warnings } = connector.validation;
  heading('Tarnello 连接器核心 · 端到端演示（真实 Mock，零第三方依赖）', WIDTH, '═');
  line('路由表', filePath);
  const counts = `${stats.declared} 条声明 / ${stats.mapped} 条已映射 / ${stats.routes} 条路由 / ${stats.endpoints} 个端点`;
  line('能力目录', counts);
  // Only the policy `never` is put into words; another value is printed as it stands.
  const never = writeFailoverPolicy === WRITE_FAILOVER_POLICY.NEVER;
  line('写操作策略', never ? '写不跨端点自动重试（失败即报错 + 人工处理）' : writeFailoverPolicy);
  const { failureThreshold, cooldownMs, halfOpenMaxTries } = breaker;
  line('熔断参数', `连续失败 ${failureThreshold} 次 → 跳过 ${cooldownMs}ms → 半开试探 ${halfOpenMaxTries} 次`);
  if (warnings.length > 0) line('配置告警', `${warnings.length} 条`);
  // The empty label is padded like a full one, so the warnings line up below their count.
  for (const warning of warnings) line('', `- ${warning}`);
  console.log('\n端点清单（priority 越小越优先）');
  // `||` gives the dash for an empty path as well as for a missing health check.
  const rows = endpoints.list().map(({ id, kind, priority, base, healthCheck }) => {
    return [id, kind, priority, base, healthCheck?.path || '—'];
  });
  console.log(`${renderTable(['端点', '类别', '优先级', 'base', '健康检查'], rows)}\n`);
}

export async function printHealth(connector: Connector): Promise<void> {
  console.log('端点健康检查（/health，只看服务是否活着）');
  const results = await connector.healthCheckAll();
  // The code stands in only when `message` is null or undefined; an empty message stays empty.
  // Likewise a status of 0 is shown as 0, and only a missing one becomes a dash.
  const rows = results.map(({ endpointId, ok, status, latencyMs, code, message }) => {
    const reason = ok ? '' : (message ?? code);
    return [endpointId, ok ? '可用' : '不可用', status ?? '—', formatDuration(latencyMs), reason];
  });
  console.log(`${renderTable(['端点', '结果', 'HTTP', '耗时', '说明'], rows)}\n`);
}
