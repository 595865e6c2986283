/*
 * Builds the form that uploads a development build. Sending first shows the start of the file's
 * digest, then passes the request to the upload field, with platform, file name, details and
 * signature in headers. The name in `operator` is shared with the other dialogs: one typed here
 * goes into it, and a change made elsewhere is written back into this form.
 */
import { form, uploadField } from '#kit';
import { addressOf } from './data.ts';
import { operator } from './operator.ts';
import { refusalOf, say } from './steps.ts';

const HINT = '浏览器会先算 sha256（300 MB 约 2–5 秒）';

/** The form by which a development build is uploaded. */
export function uploadForm(done: () => void): HTMLElement {
  const installer = uploadField({ hint: HINT });
  const upload = form({
    fields: [
      { name: 'file', label: '安装包（.exe）', control: installer, required: '先选安装包', wide: true },
      {
        name: 'version',
        label: '版本号',
        placeholder: '0.5.0-dev.1',
        // `0.5.0-dev.1` passes; `0.5.0` and `v0.5.0-dev.1` do not.
        check: (text) => (/^\d+\.\d+\.\d+-dev\.\d+$/.test(text) ? '' : '版本号必须是 X.Y.Z-dev.N'),
        reasons: ['already_exists', 'line_already_released', 'version_locked', 'platform_mismatch'],
      },
      {
        name: 'platform',
        label: '平台',
        kind: 'choice',
        options: [
          { value: 'win-x64', label: 'win-x64（Windows）' },
          { value: 'harmony', label: 'harmony（鸿蒙，预留）' },
        ],
      },
      { name: 'commit', label: '构建 commit', placeholder: '3f2a9c1', required: '填一下构建 commit' },
      {
        name: 'signature',
        label: '签名（base64，可选）',
        placeholder: '用 release-cli sign 生成的签名；未配置公钥的实例可留空',
        reasons: ['signature_invalid'],
      },
      {
        name: 'notes',
        label: '版本说明（这一版改了什么，必填）',
        kind: 'area',
        placeholder: '一句话说明本版目标',
        required: '写一下版本说明，提交评审时要用',
      },
      {
        name: 'changelog',
        label: '变更记录（一行一条）',
        kind: 'area',
        placeholder: 'feat: 新增应用评审入口\nfix: 修掉设置页返回套娃',
        required: '至少写一条变更记录，提交评审时要用',
      },
      ...operatorField(),
      { name: 'overwrite', label: '允许覆盖同号开发版', kind: 'tick', wide: true },
    ],
    submit: '上传',
    async send(values) {
      const { file, version, platform, overwrite, signature, actor } = values;
      // The field exists only for whoever came through the market; for others `actor` is undefined
      // and the known name must stay. This has to precede `metaOf`, which reads `operator.actor`.
      if (actor !== undefined) operator.set(actor);
      await showDigest(file!, installer.say);
      const reply = await installer.send(addressOf(version), {
        headers: {
          'content-type': 'application/octet-stream',
          'x-release-platform': platform,
          'x-release-filename': encodeURIComponent(file!.name),
          'x-release-meta': metaOf(values),
          ...(overwrite ? { 'x-release-overwrite': '1' } : {}),
          ...(signature ? { 'x-release-signature': signature } : {}),
        },
      });
      // The last message said that the upload was running, which no longer holds.
      if (!reply.ok) installer.say('');
      // A refusal whose body has an `error` goes to the form whole, like a success; any other is
      // turned into text first.
      return reply.ok || reply.body?.error ? reply : refusalOf(reply) || '上传失败';
    },
    done({ version }) {
      // Clears what belongs to one build. Version, platform, commit and the overwrite tick are
      // left out of the reset.
      upload.set({ file: null, notes: '', changelog: '', signature: '' });
      say(`已上传 ${version}`);
      done();
    },
  });
  // `operator` keeps a listener for good, so build this form once and not at each redraw.
  operator.onChange((actor) => upload.set({ actor }));
  return upload.element;
}

/** At the log-in of this console somebody has said who it is. */
function operatorField() {
  const { name, isFromMarket } = operator;
  return isFromMarket
    ? [{ name: 'actor', label: '操作人（写进审计）', value: name, placeholder: '姓名' } as const]
    : [];
}

/**
 * Shown so that it can be compared with the builder's; the service works out its own. A page that came without encryption
 * has no such function, and a browser may not have the memory.
 */
async function showDigest(file: File, say: (text: string) => void): Promise<void> {
  try {
    if (!crypto.subtle) return;
    say('正在计算 sha256…');
    const digest = await crypto.subtle.digest('SHA-256', await file.arrayBuffer());
    // The first 8 of the 32 bytes give 16 digits. Padding keeps the byte 10 as `0a`; a bare `a`
    // would shift the rest.
    const digits = Array.from(new Uint8Array(digest, 0, 8), (byte) => byte.toString(16).padStart(2, '0'));
    say(`sha256 ${digits.join('')}… 上传中`);
  } catch {
    // The digest is only for show: a failure clears the message, and the upload goes on.
    say('');
  }
}

function metaOf({ notes, changelog, commit }: { notes: string; changelog: string; commit: string }): string {
  const meta = {
    actor: operator.actor,
    signedBy: 'release-key',
    notes,
    changelog: changelog
      .split('\n')
      .map((line) => line.trim())
      .filter(Boolean)
      .map(changeIn),
    build: {
      commit,
      builtAt: new Date().toISOString(),
      builtBy: operator.actor,
      builder: 'packaging/build-win',
    },
  };
  // `btoa` takes no character above 255, and notes may be Chinese. So the JSON becomes UTF-8 bytes
  // first, each of them one character: `é` turns into the bytes C3 A9 and then `w6k=`. Whoever
  // reads the header has to undo both steps.
  const bytes = new TextEncoder().encode(JSON.stringify(meta));
  return btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''));
}

/** `feat: 新增入口` has a type; any other line is all text. */
function changeIn(line: string): { type: string; text: string } {
  // Either kind of colon ends the type. Where nothing matches, the empty array lets the defaults
  // in: `feat:` with no text after it gives an empty type and the whole line as text.
  const [, type = '', text = line] = /^([A-Za-z]+)\s*[:：]\s*(.+)$/.exec(line) ?? [];
  return { type, text };
}
