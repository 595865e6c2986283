import type { DataScope } from '#contracts/dataauth';
import type { AdminAppRow } from '#contracts/market-admin';
import { type Field, formDialog, toast } from '#kit';
import { issueKey } from '../../calls/keys.ts';
import { whyNot } from '../../calls/market.ts';
import { scopeRows, scopesIn, wordsIn } from './scope-rows.ts';
import { showSecretModal } from './secret.ts';

interface Wanted {
  /** The app that the key is for; whoever leaves it out lets the operator name one, with `apps` to choose from. */
  appId?: string;
  apps?: readonly AdminAppRow[];
}

/** Issues a key and shows it, this once. */
export async function openIssueKeyModal({ appId = '', apps = [] }: Wanted): Promise<boolean> {
  let issued: { keyId: string; plaintextKey: string } | undefined;
  const sent = await formDialog({
    title: '签发新 KEY',
    subtitle: appId || '全工程',
    wide: true,
    fields: [
      appField(appId, apps),
      {
        name: 'kind',
        label: '类型',
        kind: 'choice',
        options: [
          { value: 'app', label: '应用 KEY（绑 appId）' },
          { value: 'system', label: '系统 KEY（工程级）' },
        ],
      },
      { name: 'label', label: '名称', placeholder: '如 交付版-只读' },
      { name: 'ttlDays', label: '有效天数', kind: 'number', min: 1, max: 3650, placeholder: '留空=长期' },
      { name: 'scopes', label: '数据范围', control: scopeRows(), wide: true },
      {
        name: 'apiScopes',
        label: '接口白名单（可选，逗号 / 空格分隔）',
        placeholder: '如 /data/v1/capabilities/*',
        wide: true,
      },
    ],
    submit: '签发',
    busy: '签发中…',
    check({ scopes }) {
      const found = scopesIn(scopes);
      return typeof found === 'string' ? found : '';
    },
    async send({ scopes, apiScopes, ttlDays, ...terms }) {
      const paths = wordsIn(apiScopes);
      const reply = await issueKey({
        ...terms,
        dataScopes: scopesIn(scopes) as DataScope[], // `check` has let them pass
        ttlDays: ttlDays ?? undefined,
        apiScopes: paths.length > 0 ? paths : undefined,
      });
      if (!reply.ok) return whyNot(reply);
      issued = reply.data;
    },
  });
  if (!sent || !issued) return false;
  const { keyId, plaintextKey } = issued;
  toast(`已签发 ${keyId}`, 'ok');
  const note = '明文只显示这一次，请立即交给应用 / 开发者；关闭后可在列表中点「查看」再次解密。';
  showSecretModal(keyId, plaintextKey, '新 KEY 已签发', note);
  return true;
}

function appField(appId: string, apps: readonly AdminAppRow[]) {
  const field = { name: 'appId', label: '应用', required: '请选择应用' } as const;
  if (appId) return { ...field, value: appId, disabled: true } satisfies Field;
  // a new app that reads data has to name its key in its first package, so it can't be there yet
  const suggestions = apps.map((app) => ({ value: app.appId, label: app.name }));
  const placeholder = 'appId，也可以是还没上传的应用';
  return { ...field, suggestions, placeholder } satisfies Field;
}
