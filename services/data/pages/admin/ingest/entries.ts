/*
 * Shows the catalogue as a table in which entries can be published, withdrawn and archived. Each
 * row's buttons follow from its status, and each action ends in `change`, which makes the call and
 * then loads the table again, so the new status comes from the service and is not worked out here.
 * Withdrawing and archiving ask for confirmation first; publishing does not.
 */
import { html } from 'lit';
import type { Call } from '#contracts/call';
import type { CatalogEntry } from '#contracts/data-service';
import * as calls from '#contracts/data-service';
import { confirm, dayAndTime, statusTag, type Tone, whileBusy } from '#kit';
import { askData } from '../api.ts';
import { entryKind } from '../connectors/names.ts';
import { type List, list } from '../list.ts';
import { attempt } from '../say.ts';

/**
 * Any status not listed here, drafts among them, falls back to the draft tag in the status column.
 */
const STATES: Partial<Record<CatalogEntry['status'], [Tone, string]>> = {
  published: ['ok', '已发布'],
  archived: ['plain', '已下架'],
};

/** The catalogue's own entries, archived ones included. Clients see the published ones. */
export function catalogEntries(): List<CatalogEntry> {
  const entries = list<CatalogEntry>({
    label: '目录管理',
    key: ({ id }) => id,
    // Archived entries are asked for explicitly, so they remain in the table as a record, though
    // without buttons.
    load: async (signal) => (await askData(calls.catalogEntries, {}, { includeArchived: 1 }, { signal })).entries,
    columns: [
      { title: 'id', value: ({ id }) => id, class: 'code' },
      { title: '系统', value: ({ system }) => system },
      { title: '名称', value: ({ name }) => name, class: 'long' },
      { title: '类型', value: entryKind },
      {
        title: '状态',
        value: ({ status }) => status,
        cell: ({ status }) => statusTag(...(STATES[status] ?? (['plain', '草稿'] as const))),
      },
      { title: '版本', value: ({ version }) => version, class: 'number' },
      { title: '更新时间', value: ({ updatedAt }) => dayAndTime(updatedAt) },
      { title: '操作', class: 'actions', cell: actions },
    ],
    empty: '还没有目录项',
  });

  // A function declaration on purpose: the columns above name it before this line is reached,
  // which a `const` would not allow.
  function actions(entry: CatalogEntry): unknown {
    // Archiving is the end of the road in this table: no action is offered afterwards.
    if (entry.status === 'archived') return '';
    return html`
      ${
        entry.status === 'published'
          ? html`<button type="button" class="small" @click=${() => withdraw(entry)}>下架</button>`
          : html`<button type="button" class="small" @click=${whileBusy(() => change(entry, '发布', calls.publishEntry))}>发布</button>`
      }
      <button type="button" class="small danger" @click=${() => archive(entry)}>归档</button>`;
  }

  // `name` goes into the failure text, so `发布` yields `发布失败：`. The call must take an entry's id
  // and nothing more, as the three passed here do.
  const change = ({ id }: CatalogEntry, name: string, call: Call<null>) =>
    attempt(`${name}失败：`, async () => {
      await askData(call, { id });
      // Runs after the call has succeeded; if the call throws, the table is left as it was.
      await entries.load();
    });
  async function withdraw(entry: CatalogEntry): Promise<void> {
    const text = '下架后客户端不再可见，确定继续？';
    // Declining the dialog ends here, with nothing sent and nothing reloaded.
    if (await confirm({ title: '下架目录项', text, action: '下架', danger: true })) {
      await change(entry, '下架', calls.unpublishEntry);
    }
  }
  async function archive(entry: CatalogEntry): Promise<void> {
    const text = '归档后客户端不可见，确定继续？';
    if (await confirm({ title: '归档目录项', text, action: '归档', danger: true }))
      await change(entry, '归档', calls.archiveEntry);
  }
  return entries;
}
