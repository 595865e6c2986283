import { html } from 'lit';
import { listGrants } from '#contracts/data-service';
import type { DataGrant } from '#contracts/dataauth';
import { statusTag, titled, whileBusy } from '#kit';
import { askData } from '../api.ts';
import { list } from '../list.ts';
import { attempt } from '../say.ts';
import type { Section } from '../section.ts';

export function grantLedger(): Section {
  const grants = list<DataGrant & { scopeText: string }>({
    label: '授权台账',
    key: ({ grantId, appId, createdAt, status }) => `${grantId} ${appId} ${createdAt} ${status}`,
    load: async (signal) => (await askData(listGrants, {}, {}, { signal })).grants,
    columns: [
      { title: '授权', value: ({ grantId }) => grantId, class: 'code' },
      { title: '应用', value: ({ appId }) => appId },
      { title: '数据范围', value: ({ scopeText }) => scopeText, class: 'long' },
      {
        title: '状态',
        value: ({ status }) => status,
        cell: ({ status }) => (status === 'active' ? statusTag('ok', '生效') : statusTag('plain', status)),
      },
    ],
    empty: '还没有授权',
  });
  const refresh = whileBusy(() => attempt('', grants.load));
  return {
    load: grants.load,
    draw: () =>
      titled({
        title: '授权台账',
        hint: '应用 × 数据范围；只读。',
        tools: html`<button type="button" @click=${refresh}>刷新</button>`,
        content: grants.element,
      }),
  };
}
