/*
 * Builds the console view that switches between two forms, one sending a build file and one
 * recording a verdict. Both forms are made once per call and live on in the closure, so a change
 * of tab only swaps the element that is drawn. The upload goes through the file field's own
 * sender, the verdict through the shared session.
 */
import { html } from 'lit';
import { form, tabs, toast, uploadField, type View } from '#kit';
import { session } from './session.ts';

export function releases(): View {
  let tab: 'upload' | 'review' = 'upload';
  const installer = uploadField({ accept: '.vapp,.zip', hint: '.vapp 或 .zip，最大 1 GB' });
  const upload = form({
    fields: [
      { name: 'file', label: '制品文件', control: installer, required: '先选制品文件', wide: true },
      {
        name: 'version',
        label: '版本号',
        placeholder: '0.5.0-dev.1',
        // The anchors make the whole text count: 0.5.0-dev.1 passes, while 0.5.0 and 0.5.0-dev get
        // the message. It also keeps slashes out of the address that send builds from this value.
        check: (text) => (/^\d+\.\d+\.\d+-dev\.\d+$/.test(text) ? '' : '版本号必须是 X.Y.Z-dev.N'),
        reasons: ['version_taken'],
      },
      {
        name: 'platform',
        label: '平台',
        kind: 'choice',
        options: [
          { value: 'win-x64', label: 'win-x64（Windows）' },
          { value: 'harmony', label: 'harmony（鸿蒙）' },
        ],
      },
      { name: 'days', label: '有效期（天）', kind: 'number', min: 1, placeholder: '留空=长期' },
      { name: 'notes', label: '版本说明', kind: 'area', maxLength: 200, wide: true },
      { name: 'overwrite', label: '允许覆盖同号开发版', kind: 'tick', wide: true },
    ],
    submit: '上传',
    busy: '上传中…',
    failed: '上传失败',
    send: ({ version, platform }) => installer.send(`/api/builds/${version}`, { headers: { 'x-platform': platform } }),
    done({ version }) {
      toast(`已上传 ${version}`, 'ok');
      upload.set({ file: null, notes: '' });
    },
  });
  const review = form({
    fields: [
      { name: 'reviewer', label: '评审人', required: '评审人要署名' },
      { name: 'comment', label: '评审意见', placeholder: '驳回必填' },
    ],
    submit: [
      { id: 'approve', label: '通过并发布' },
      { id: 'reject', label: '驳回', danger: true },
    ],
    // Only the reject button demands a comment; with approve an empty one passes.
    check: ({ comment }, button) => (button === 'reject' && !comment ? '驳回必须写原因' : ''),
    async send(values, decision) {
      const reply = await session.request('/api/review', { body: { ...values, decision } });
      // Success is announced here, but the reply is handed back in either case.
      if (reply.ok) review.say(decision === 'approve' ? '已发布' : '已驳回', 'ok');
      return reply;
    },
  });
  return {
    id: 'releases',
    label: '版本',
    draw: () => html`
      ${tabs(
        '版本',
        [
          { id: 'upload', label: '上传开发版' },
          { id: 'review', label: '评审', count: 2 },
        ],
        tab,
        (id) => {
          tab = id;
          location.hash = `#/releases?tab=${id}`;
        },
      )}
      <div class="card">${tab === 'upload' ? upload.element : review.element}</div>
    `,
  };
}
