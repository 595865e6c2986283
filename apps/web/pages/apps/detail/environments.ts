/*
 * Reads the computing environments bound to an app and shows them as a table, or as an invitation
 * to apply when there are none. The loader puts its result into the shared `detail.environments`,
 * and the tab draws from there and offers the same loader for another try. A text in place of rows
 * is the reason for a failure.
 */
import { html, type TemplateResult } from 'lit';
import { deepFreeze } from '#common/text';
import { ENV_TYPE_LABEL } from '#contracts/environments';
import { orDash, statusTag } from '#kit';
import { leadTo } from '../../client/index.ts';
import { appEnvironments, myEnvironments } from '../../data/apps/environments.ts';
import { nameIn } from '../data-scopes.ts';
import { read, reasonOf, whenRead } from './load.ts';
import type { Detail, EnvironmentRow, Named } from './records.ts';

export const ENV_TYPE_TEXT: Readonly<Record<string, string>> = ENV_TYPE_LABEL;

export const ENV_RUN_TEXT: Named = deepFreeze({
  running: { text: '运行中', tone: 'ok' },
  stopped: { text: '已停止', tone: 'plain' },
  creating: { text: '创建中', tone: 'plain' },
  failed: { text: '失败', tone: 'bad' },
  unknown: { text: '未知', tone: 'plain' },
});

export function loadEnvironments(detail: Detail): Promise<void> {
  return read(detail.environments, () => environmentsOf(detail.appId), detail.redraw);
}

/** Few clients hold a token of the environment service. The others are told by the market what is their own. */
async function environmentsOf(appId: string): Promise<EnvironmentRow[] | string> {
  const all = await appEnvironments(appId);
  // A reply that is ok but has no list is treated like a refusal and leads on to the second
  // source.
  if (all.ok && Array.isArray(all.data?.vms)) return all.data.vms;
  const own = await myEnvironments();
  if (!own.ok || !Array.isArray(own.data?.rows)) return reasonOf(own);
  // These rows can belong to other apps, so they are filtered. The table reads `id`, which is set
  // after the spread: a row with `envId` `e1` gets `id` `e1`.
  return own.data.rows.filter((row) => row.appId === appId).map((row) => ({ ...row, id: row.envId }));
}

export function environmentsTab(detail: Detail, leave: () => void): unknown {
  const lead = leadTo('env');
  const go = (event: Event) => {
    // The drawer is closed before the same click event is handed on to the navigation.
    leave();
    lead(event);
  };
  const link = html`<a class="button" href="env.html" @click=${go}>去我的算力 →</a>`;
  const again = () => loadEnvironments(detail);
  return whenRead(detail.environments, '正在读取绑定环境…', again, (rows) =>
    rows.length
      ? html`<table>
            <thead><tr><th>envId</th><th>名称</th><th>类型</th><th>状态</th><th>端口</th><th>版本</th></tr></thead>
            <tbody>${rows.map(environmentRow)}</tbody>
          </table>
          <p>${link}</p>`
      : html`<div class="empty"><p>还没有算力环境，去「我的算力」申请。</p>${link}</div>`,
  );
}

function environmentRow({ id, name, envType, status, port, appVersion }: EnvironmentRow): TemplateResult {
  // An empty or absent status counts as `unknown`; one that isn't in the table is shown as it
  // came, in a plain tone.
  const { text, tone } = ENV_RUN_TEXT[status || 'unknown'] ?? { text: status, tone: 'plain' };
  return html`<tr>
    <td><code>${orDash(id)}</code></td>
    <td>${orDash(name)}</td>
    <td>${envType ? nameIn(ENV_TYPE_TEXT, envType) : '未分类'}</td>
    <td>${statusTag(tone, text)}</td>
    <td>${orDash(port)}</td>
    <td>${orDash(appVersion)}</td>
  </tr>`;
}
