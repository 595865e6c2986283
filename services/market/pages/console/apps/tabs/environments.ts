/*
 * Asks the environment service for the VMs bound to an app and shows them as a table in the app's
 * drawer. The request stands on its own because two tabs use it: this one for the rows, the
 * overview for their number. Loading fills the table and hands the reply on, so drawing only has
 * to wrap the table's element in a card and count the rows.
 */
import { html } from 'lit';
import { listVms, type PublicVm } from '#contracts/environments';
import { dataTable, pageState, type Reply } from '#kit';
import { askBehind } from '../../../calls/market.ts';
import { textOf } from '../../../shared/labels.ts';
import { pill } from '../../../shared/pills.ts';
import { card, loaded } from '../../parts.ts';
import type { OpenApp, Tab } from './tab.ts';

const TYPES = { prod: '生产', test: '测试', staging: '预发', dev: '开发' };
const STATES = { running: '运行中', stopped: '已停止' };

/** The places where an app runs, as the environment service knows them. */
export async function boundEnvironments(appId: string, signal: AbortSignal): Promise<Reply<PublicVm[]>> {
  const reply = await askBehind(listVms, {}, { appId }, { signal });
  // Callers get the bare array instead of the envelope around it. A failed reply keeps its other
  // fields, with data set to undefined to fit the new type.
  return reply.ok ? { ...reply, data: reply.data.vms } : { ...reply, data: undefined };
}

export function renderAppEnvTab({ appId }: OpenApp): Tab {
  const table = dataTable<PublicVm>({
    label: '绑定环境',
    key: ({ id }) => id,
    empty: () =>
      pageState({ state: 'empty', text: '该应用还没有绑定环境', more: '在环境台创建环境并绑定 appId 后会出现在这里' }),
    columns: [
      { title: 'envId', class: 'code', value: ({ id }) => id },
      { title: '名称', class: 'slim', value: ({ name }) => name },
      { title: '类型', value: ({ envType }) => textOf(TYPES, envType, '未标注') },
      {
        title: '状态',
        value: ({ status }) => textOf(STATES, status),
        // Only running gets the ok colour; stopped and any unfamiliar status are muted alike.
        cell: ({ status }) => pill(status === 'running' ? 'ok' : 'muted', textOf(STATES, status)),
      },
      { title: '版本', value: ({ appVersion }) => appVersion },
      { title: '端口', class: 'number', value: ({ port }) => port },
    ],
  });
  const found = loaded('加载环境…', async (signal) => {
    const reply = await boundEnvironments(appId, signal);
    // An aborted load must not touch the table, which a newer load may have filled already.
    if (reply.ok && !signal.aborted) table.show(reply.data);
    return reply;
  });
  const backOffice = html`
    <a class="button small" href="/env/admin/" target="_blank" rel="noreferrer">去环境台</a>
    <span class="hint">环境的创建 / 启停 / 发布仍在环境管理台完成</span>`;
  return {
    load: found.load,
    draw: () =>
      found.shown((rows) =>
        card({
          title: '绑定环境',
          hint: `${rows.length} 个环境 · 经市场同源代理 /env/vms`,
          tools: backOffice,
          content: table.element,
        }),
      ),
  };
}
