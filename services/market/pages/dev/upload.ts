/*
 * Uploads a new version of an app through a dialog that asks for the id, the version number and
 * the file. A refusal is turned into a text for the dialog, and one for lack of quota is also
 * reported to the caller. After a successful upload a toast names the next step and the caller's
 * `reload` runs.
 */
import { html } from 'lit';
import { isValidAppId, isValidVersion } from '#contracts/manifest';
import { formDialog, type Reply, uploadField } from '#kit';
import { uploadAddress } from '../calls/apps.ts';
import { asDeveloper } from '../calls/people.ts';
import { toast } from './apps.ts';

/** Takes a new version; `quotaExceeded` gets how many apps the developer may own. */
export async function openUpload(reload: () => Promise<void>, quotaExceeded: (quota: number) => void): Promise<void> {
  const file = uploadField({ accept: '.vapp,.zip', wrongFile: '只收 .vapp（本质是 zip）' });
  const sent = await formDialog({
    title: '上传新版本',
    subtitle: '复用 PUT /market/api/v1/artifacts/:appId/:version',
    fields: [
      {
        name: 'appId',
        label: '应用标识 appId',
        placeholder: 'pump-card',
        check: (text) => (isValidAppId(text) ? '' : 'appId 只能是小写字母开头、含 a-z0-9-，2–39 位'),
      },
      {
        name: 'version',
        label: '版本号',
        placeholder: '1.0.1',
        check: (text) => (isValidVersion(text) ? '' : '版本号要形如 1.0.1'),
      },
      { name: 'file', label: '.vapp 文件', control: file, required: '先选一个 .vapp 文件', wide: true },
    ],
    note: () => html`
      <p class="hint">发布链路：上传 = 开发版 → 提交审核 → 市场管理员审核 → 发布到公共市场。私钥在运营手里，你不需要自己签名；审核通过时由市场签名背书。</p>`,
    submit: '上传',
    async send({ appId, version, file: chosen }, _button, form) {
      // The file field is required, hence the assertion. The size counts 1024 × 1024 bytes as one
      // MB, so 1572864 bytes read 1.5 MB.
      form.say(`上传中… ${(chosen!.size / 1024 ** 2).toFixed(1)} MB`);
      const headers = { 'content-type': 'application/octet-stream' };
      // After an expired session the whole file is sent a second time, since `asDeveloper` repeats
      // the call.
      const reply = await asDeveloper(() => file.send(uploadAddress(appId, version), { headers }));
      if (reply.ok) return;
      // The caller gets the quota in addition to the message below; a missing or zero quota counts
      // as 1.
      if (reply.status === 403 && reply.body?.error === 'quota_exceeded') quotaExceeded(reply.body.quota || 1);
      return refusalText(reply);
    },
  });
  // Whoever left the dialog gets neither a toast nor a reload.
  if (!sent) return;
  toast(`上传成功：${sent.appId}@${sent.version}（开发版，接着点「提交审核」）`, 'ok');
  await reload();
}

/**
 * Status 0 means that no answer came. Otherwise the message, or the bare status without one, is
 * followed by the details: two of them, a and b, end up as （a, b）.
 */
function refusalText({ status, body, message }: Reply<unknown>): string {
  if (status === 0) return `上传出错：${message}`;
  if (status === 403 && body?.error === 'quota_exceeded') return `${message}（已占 ${body.used}/${body.quota}）`;
  const details = Array.isArray(body?.details) && body.details.length ? `（${body.details.join(', ')}）` : '';
  return `上传失败：${message || status}${details}`;
}
