/*
 * Lists the service's keys, lets them be revoked, and places the form for issuing one above the
 * table. The full reply is kept in `all`, while the table gets the part that `shown` selects, so
 * ticking the box for revoked keys changes the rows without a new request. Issuing and revoking
 * both end in loading the list again.
 */
import { html } from 'lit';
import { listKeys, revokeKey } from '#contracts/data-service';
import type { PublicKeyView } from '#contracts/dataauth';
import { confirm, pageState, statusTag, titled, whileBusy } from '#kit';
import { askData } from '../api.ts';
import { list } from '../list.ts';
import { attempt, toast } from '../say.ts';
import type { Section } from '../section.ts';
import { issueForm } from './issue-key.ts';

/**
 * Active by status is not enough: a key past its `expiresAt` no longer counts, and one that ends
 * at this very moment is out as well. A key without a date does not run out.
 */
const isInUse = ({ status, expiresAt }: PublicKeyView) =>
  status === 'active' && !(expiresAt && Date.parse(expiresAt) <= Date.now());

/**
 * Meant for keys that `isInUse` has turned down; there, a status of `active` can only mean that
 * the time has run out.
 */
const endOf = ({ status }: PublicKeyView) => (status === 'active' ? '已到期' : status);

/**
 * Null stands for no restriction, which is not the same as an empty list: that comes out as empty
 * text.
 */
const scopes = (names: readonly string[] | null) => (names ? names.join(', ') : '不限');

export function keyLedger(redraw: () => void): Section {
  // Holds revoked keys too, whatever the box says, since `showRevoked` and the count in `revoke`
  // work from it.
  let all: readonly PublicKeyView[] = [];
  let withRevoked = false;
  // Selects by status alone, so a key that has expired but was not revoked stays in the default
  // view, tagged as expired.
  const shown = () => (withRevoked ? all : all.filter(({ status }) => status === 'active'));
  const keys = list<PublicKeyView>({
    label: 'KEY 清单',
    key: ({ keyId }) => keyId,
    async load(signal) {
      // `all` has to be replaced before `shown` is called, or the table would get the rows of the
      // previous load.
      all = (await askData(listKeys, {}, {}, { signal })).keys;
      return shown();
    },
    columns: [
      { title: 'keyId', value: ({ keyId }) => keyId, class: 'code' },
      { title: '应用', value: ({ appId }) => appId, class: 'address' },
      {
        title: '状态',
        value: ({ status }) => status,
        cell: (key) => (isInUse(key) ? statusTag('ok', '生效') : statusTag('plain', endOf(key))),
      },
      { title: '环境', value: ({ envId }) => envId },
      { title: '到期', value: ({ expiresAt }) => expiresAt || '长期' },
      { title: '接口范围', value: ({ apiScopes }) => scopes(apiScopes), class: 'long' },
      { title: '能力范围', value: ({ capabilityScopes }) => scopes(capabilityScopes), class: 'long' },
      {
        title: '操作',
        class: 'actions',
        cell: (key) =>
          key.status === 'active'
            ? html`<button type="button" class="small danger" @click=${() => revoke(key)}>吊销</button>`
            : '—',
      },
    ],
    // A function, because the wording depends on how the box is ticked when the empty table is
    // drawn.
    empty: () => {
      const text = withRevoked ? '还没有 KEY' : '没有生效中的 KEY（可勾选「显示已吊销」）';
      return pageState({ state: 'empty', text });
    },
  });
  const reload = () => attempt('', keys.load);
  // The form gets the reload wrapped in `attempt`, as it starts it without waiting for the
  // outcome.
  const issue = issueForm(redraw, reload);

  async function revoke({ keyId, appId }: PublicKeyView): Promise<void> {
    const text = '吊销后这把 KEY 立即失效，确定继续？';
    // all keys of an app open what it was granted last
    const others = all.filter((key) => key.appId === appId && key.keyId !== keyId && isInUse(key)).length;
    // Revoking one key does not stop an app that holds others. With two more in use the dialog
    // names that number; with none, `more` is 0 and no warning is made.
    const more = others && `但应用还有 ${others} 把生效的 KEY，能用同样的数据：要停掉应用，请一并吊销。`;
    if (!(await confirm({ title: '吊销 KEY', text, more, action: '吊销', danger: true }))) return;
    await attempt('吊销失败：', async () => {
      await askData(revokeKey, { keyId }, { reason: '管理台吊销' });
      toast('KEY 已吊销', 'ok');
      // Fetches the list again, so the key's new status comes from the service and it leaves the
      // default view.
      await keys.load();
    });
  }
  const showRevoked = ({ target }: Event) => {
    withRevoked = (target as HTMLInputElement).checked;
    // Passes the rows already held to the table, so the box works at once and shows the state as
    // of the last load.
    keys.show(shown());
  };

  return {
    load: keys.load,
    draw: () => html`
      ${issue()}
      ${titled({
        title: 'KEY 清单',
        hint: '默认只看生效中的；已吊销可展开',
        tools: html`
          <label class="row"><input type="checkbox" .checked=${withRevoked} @change=${showRevoked}>显示已吊销</label>
          <button type="button" @click=${whileBusy(reload)}>刷新</button>`,
        content: keys.element,
      })}`,
  };
}
