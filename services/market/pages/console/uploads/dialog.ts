/*
 * Asks for an app id, a version, a kind and a file, and uploads them as one artifact. The form
 * checks the fields first; then the file control sends the bytes, with kind, signature and
 * credentials as headers. A refusal is turned into text for the form, while success is announced
 * and leads to the app's versions.
 */
import { html } from 'lit';
import { formDialog, goTo, type Reply, toast, uploadField } from '#kit';
import { uploadAddress } from '../../calls/apps.ts';
import { credentials } from '../session.ts';

const KINDS = ['app', 'connector', 'template'];
const NOTE = '新 appId 上传即新建应用；上传后进入应用详情的版本页。原生 .exe / .apk / .hap 直传 UI 不在本单。';

/** Brings a new version of an app to the market, as its developers do. An app that nobody knows yet begins with it. */
export async function openUploadModal(appId = ''): Promise<void> {
  // Kept in a variable because `send` needs the control itself: it does the upload, and its
  // element tells whether the dialog is still there.
  const file = uploadField({ accept: '.vapp,.zip' });
  await formDialog({
    title: '上传开发版',
    subtitle: '复用 PUT /market/api/v1/artifacts/:appId/:version',
    fields: [
      { name: 'appId', label: 'appId', value: appId, placeholder: '小写字母开头，如 pump-card' },
      { name: 'version', label: '版本', placeholder: '如 1.1.0' },
      { name: 'kind', label: 'kind', kind: 'choice', options: KINDS.map((kind) => ({ value: kind, label: kind })) },
      { name: 'file', label: '制品文件（.vapp / .zip）', control: file, wide: true },
      {
        name: 'signature',
        label: '签名（base64，可选；管理员上传建议带本环境签名）',
        placeholder: '可粘贴 .vapp.sig 内容',
        wide: true,
        // Accepts printable ASCII, from space to tilde. Empty text passes, as the signature is
        // optional; a line break or a Chinese character is refused before any upload begins.
        check: (text) => (/^[\x20-\x7e]*$/.test(text) ? '' : '签名只能是 base64 文本'), // no header carries anything else
      },
    ],
    note: () => html`<p class="hint">${NOTE}</p>`,
    submit: '上传',
    busy: '上传中…',
    check: (values) => (values.appId && values.version && values.file ? '' : 'appId / 版本 / 文件都要给'),
    async send(values) {
      const { appId, version, kind, signature } = values;
      // An empty signature spreads to nothing, so the header is left out altogether instead of
      // being sent empty. The credentials come last and would win over an equal name above.
      const headers = {
        'content-type': 'application/octet-stream',
        'x-market-kind': kind,
        ...(signature && { 'x-market-signature': signature }),
        ...credentials(),
      };
      const reply = await file.send(uploadAddress(appId, version), { headers });
      if (!reply.ok) return refusalOf(reply);
      const { statusLabel, status } = reply.body ?? {};
      toast(`上传成功：${appId}@${version}（${statusLabel || status || 'dev'}）`, 'ok');
      // Whoever has closed the dialog meanwhile is busy with something else.
      if (file.element.isConnected) goTo(`#/apps/${encodeURIComponent(appId)}?tab=versions`);
    },
  });
}

/**
 * Status 0 stands for no HTTP answer, so no code is shown. Otherwise a known status has its own
 * text, and the rest fall back to the message, then the body's error, then the bare code: 409 with
 * neither gives 「上传失败（409）：HTTP 409」.
 */
function refusalOf({ status, message, body }: Reply<unknown>): string {
  if (status === 0) return `上传失败：${message}`;
  const reasons: Record<number, string> = {
    413: '制品超过本实例上限（MARKET_MAX_UPLOAD）',
    503: `本实例暂不允许写入：${message || '未配置令牌 / 验签公钥'}`,
    403: `没有权限：${message || '非应用归属开发者或额度不足'}`,
  };
  return `上传失败（${status}）：${reasons[status] ?? (message || body?.error || `HTTP ${status}`)}`;
}
