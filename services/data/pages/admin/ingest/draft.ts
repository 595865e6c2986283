/*
 * Makes the form that adds a draft to the catalogue. On sending, the text in `ref` is turned by
 * `refsIn` into the `refs` list that the call takes, and the other fields go along unchanged.
 * After success the form is made ready for the next entry and `created` lets the caller reload its
 * list.
 */
import { type CatalogRef, createEntry, ENTRY_KINDS } from '#contracts/data-service';
import { form } from '#kit';
import { askData } from '../api.ts';
import { attempt, toast } from '../say.ts';

const choices = (values: readonly string[]) => values.map((value) => ({ value, label: value }));

/** Puts a new entry into the catalogue; nobody sees it before it is published. */
export function draftForm(created: () => Promise<void>) {
  const draft = form({
    fields: [
      { name: 'system', label: '系统', placeholder: 'GPS' },
      { name: 'name', label: '名称', placeholder: '示例站 01-02 潜污泵' },
      { name: 'kind', label: '类型', kind: 'choice', options: choices(ENTRY_KINDS) },
      { name: 'sensitivity', label: '敏感级', kind: 'choice', options: choices(['P2', 'P1', 'P3']) },
      { name: 'description', label: '描述', placeholder: '含运行/故障/液位' },
      { name: 'ref', label: '引用设备', placeholder: 'duv-pump:S9901AB-DUV-01-02' },
    ],
    submit: '新建草稿',
    // `ref` is taken out here so that the raw text is not sent beside the `refs` made from it.
    async send({ ref, ...entry }) {
      if (!entry.system || !entry.name) return toast('系统和名称必填', 'bad');
      await attempt('新建失败：', async () => {
        await askData(createEntry, {}, { ...entry, refs: refsIn(ref) });
        // Name and description are emptied because they differ from entry to entry; the other
        // fields are not reset here, which helps when several devices of one system are entered in
        // a row.
        draft.set({ name: '', description: '' });
        toast('目录草稿已创建', 'ok');
        await created();
      });
    },
  });
  return draft.element;
}

/** `<connector>:<device>`; what follows a second colon counts for nothing. */
function refsIn(text: string): CatalogRef[] {
  if (!text) return [];
  // `duv-pump:S9901AB-DUV-01-02` gives both a connector and a device. `duv-pump` or `duv-pump:`
  // gives the connector alone, since a missing or empty device code adds no property.
  const [connectorId, deviceCode] = text.split(':');
  return [{ connectorId, ...(deviceCode && { deviceCode }) }];
}
