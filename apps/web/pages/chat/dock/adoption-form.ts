import { html } from 'lit';
import type { AdoptionForm } from '#contracts/app-work';
import type { Adoption, AppListItem } from '#contracts/apps';
import { type Form, form, type Outcome } from '#kit';
import { AUDIENCE_TEXT, displayName } from '../../cards/app-words.ts';
import { adoptApp } from '../../data/apps/apps.ts';
import { appsChanged } from './app-list.ts';
import { dock } from './dock-state.ts';

const AUDIENCES = Object.entries(AUDIENCE_TEXT).map(([value, label]) => ({ value, label }));

/** The version after this one, in its last number. */
export function bumpPatch(version: string | null | undefined): string {
  const [, front, patch] = /^(\d+\.\d+\.)(\d+)$/.exec(version?.trim() ?? '') ?? [];
  return front ? front + (Number(patch) + 1) : '0.0.1';
}

/**
 * The form in which the newest revision of an app becomes a version of it. It acts on this app, whatever the dock shows
 * meanwhile. `close` gets the adoption, or nothing when the user has left.
 */
export function adoptionForm(
  app: AppListItem,
  close: (adopted?: Pick<Adoption, 'version' | 'rev' | 'at'>) => void,
): Form<ReturnType<typeof fieldsFor>> {
  let about = '';
  const shown = form({
    fields: fieldsFor(app),
    submit: '确认纳管',
    busy: '正在纳管…',
    send: async (values) => {
      const refusal = await adopt(app.name, values, close, suggest);
      if (refusal)
        requestAnimationFrame(() => shown.element.querySelector('.message')?.scrollIntoView({ block: 'nearest' }));
      return refusal;
    },
    note() {
      const { name, rev, latest } = dock;
      const past = rev && rev !== latest;
      if (name === app.name)
        about = past ? `将纳管最新修订 v${latest}（当前正在看历史 v${rev}）` : `将纳管修订 v${latest}`;
      return html`<p class="hint">${about}</p>`;
    },
    back: () => html`<button type="button" @click=${() => close()}>取消</button>`,
  });
  const suggest = (appId: string) => {
    shown.set({ appId });
    shown.element.querySelector<HTMLInputElement>('[name="appId"]')?.select();
  };
  shown.element.classList.add('adoption');
  return shown;
}

function fieldsFor(app: AppListItem) {
  const { manifest, name } = app;
  const { adopted, status } = dock;
  const text = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
  return [
    { name: 'name', label: '应用名', value: displayName(app) },
    {
      name: 'appId',
      label: '应用 ID',
      value: text(status?.appId) || text(manifest?.appId) || name,
      hint: adopted ? '已纳管，应用 ID 不可改' : '全局唯一，创建后不可改；冲突时用建议值',
      disabled: adopted !== null,
    },
    {
      name: 'version',
      label: '版本号（纳管时定，首次默认 0.0.1）',
      value: adopted ? bumpPatch(adopted.version) : '0.0.1',
      check: (version: string) => (/^\d+\.\d+\.\d+$/.test(version) ? '' : '版本号要写成 X.Y.Z，例如 0.0.1'),
    },
    { name: 'category', label: '分类', value: text(manifest?.category), placeholder: '水泵 / 电扶梯 / 环控…' },
    { name: 'audience', label: '受众', kind: 'choice', value: 'self', options: AUDIENCES },
    { name: 'description', label: '简介', value: text(manifest?.description), placeholder: '一句话说明这个应用' },
  ] as const;
}

async function adopt(
  folder: string,
  values: AdoptionForm,
  close: Parameters<typeof adoptionForm>[1],
  suggest: (appId: string) => void,
): Promise<Outcome> {
  const reply = await adoptApp(folder, { ...values, name: values.name || folder });
  if (reply.ok) {
    const { version, rev, at } = reply.data;
    appsChanged();
    close({ version, rev, at });
    return '';
  }
  if (reply.status === 0) return '网关不可达，稍后再试';
  const { reason, appId, suggestion } = reply.body ?? {};
  const isTaken = reply.status === 409 && (reason === 'app_id_taken' || appId);
  if (!isTaken) return `纳管失败：${reply.message || reason || `HTTP ${reply.status}`}`;
  const taken = `应用 ID「${appId || values.appId}」已被占用`;
  const other = String(suggestion ?? '').trim();
  if (!other) return `${taken}，请换一个后再试：${reply.message}`.trim();
  suggest(other);
  return `${taken}，已填入建议值「${other}」，确认后重试`;
}
