/*
 * Shows the keys of one app in a table, with a button to issue another. Loading fetches the keys,
 * computes a fingerprint for each and only then fills the table. The fingerprints lie in a map
 * beside the rows, because cells are drawn synchronously and the hashing is not. The row actions
 * and the issue button share one load function, so a change is followed by reading the list anew.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { AppKeyRecord } from '#contracts/app-keys';
import { dataTable, pageState } from '#kit';
import { listKeys } from '../../../calls/keys.ts';
import { keyFingerprint } from '../../../shared/data-access.ts';
import { keyKindLabel } from '../../../shared/labels.ts';
import { keyStatusPill } from '../../../shared/pills.ts';
import { dayOf } from '../../../shared/texts.ts';
import { keyActions } from '../../keys/actions.ts';
import { incompleteNote } from '../../keys/incomplete.ts';
import { openIssueKeyModal } from '../../keys/operations.ts';
import { scopeCell } from '../../keys/scopes.ts';
import { card, loaded } from '../../parts.ts';
import type { OpenApp, Tab } from './tab.ts';

/** The keys with which an app reads data. */
export function renderAppKeysTab({ appId }: OpenApp): Tab {
  // Kept across loads. An entry does not go stale, because it is computed from the keyId alone.
  const fingerprints = new Map<string, string>();
  // The action cells use `found`, which is declared further down. That works because cells run
  // only for rows, and the first rows are shown by `found` itself.
  const table = dataTable<AppKeyRecord>({
    label: '应用 KEY',
    key: ({ keyId }) => keyId,
    empty: () =>
      pageState({
        state: 'empty',
        text: '该应用还没有 KEY',
        more: '点上「签发新 KEY」或到「数据授权」审批开发者申请',
      }),
    columns: [
      { title: 'KEY / 类型 · 指纹', class: 'slim', cell: (key) => nameCell(key, fingerprints.get(key.keyId)) },
      { title: '数据范围', class: 'long', cell: scopeCell },
      { title: '状态', cell: keyStatusPill },
      { title: '到期', cell: ({ expiresAt }) => (expiresAt ? dayOf(expiresAt) : '长期') },
      { title: '操作', class: 'actions', cell: (key) => keyActions(key, found.load) },
    ],
  });
  const found = loaded('加载KEY…', async (signal) => {
    const reply = await listKeys(signal, appId);
    if (!reply.ok) return reply;
    const { keys } = reply.data;
    // All fingerprints must be in the map before the rows are shown, or the name cells would be
    // drawn with a dash.
    await Promise.all(keys.map(async ({ keyId }) => fingerprints.set(keyId, await keyFingerprint(keyId))));
    if (!signal.aborted) table.show(keys);
    return reply;
  });
  const issue = async () => {
    // A falsy result from the modal leaves the list as it is, without another request.
    if (await openIssueKeyModal({ appId })) await found.load();
  };
  return {
    load: found.load,
    // For an incomplete list the number is only a lower bound, so 20 keys then read as 至少 20 把.
    draw: () =>
      found.shown(({ keys, incomplete }) =>
        card({
          title: '应用 KEY',
          hint: `${incomplete ? '至少 ' : ''}${keys.length} 把 · 明文只在本控制台显示一次`,
          tools: html`<button type="button" @click=${issue}>签发新 KEY</button>`,
          content: html`
            ${incompleteNote({ incomplete })} ${table.element}
            <p class="hint">查看会显式解密一次；吊销原因与勾选确认不走原生弹窗。</p>
            <p class="hint">指纹是 keyId 的 SHA-256 前 8 位（市场接口未下发真实 KEY 指纹），仅用于人工核对。</p>`,
        }),
      ),
  };
}

/**
 * The map gives undefined for a key it does not hold, and that brings in the default dash.
 */
const nameCell = ({ keyId, kind, label }: AppKeyRecord, fingerprint = '—'): TemplateResult => html`
  <code>${keyId}</code>
  <div class="hint">${keyKindLabel(kind)}${label ? ` · ${label}` : nothing}</div>
  <div class="hint">指纹 <code>${fingerprint}</code></div>`;
