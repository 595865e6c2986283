/*
 * Registers build artifacts and lists those the service knows. The form sends a path, a URL or
 * both, reports the id it gets back in its own line and in a toast, and then has the source
 * `builds` loaded again so that the table follows. The button in a row hands the whole record to
 * the `release` callback and changes nothing here.
 */
import { html } from 'lit';
import { type BuildRecord, listBuilds, registerBuild } from '#contracts/environment-releases';
import { fileSize, form, pageHead, titled, type View } from '#kit';
import { ask } from './api.ts';
import { list, rowsOf } from './list.ts';
import { ensure, reload } from './loads.ts';
import { refreshButton } from './refresh-button.ts';
import { toast } from './say.ts';

/** `release` takes a build over into the form of the release view. */
export function builds(release: (build: BuildRecord) => void, redraw: () => void): View {
  const all = list<BuildRecord>({
    label: '制品清单',
    key: ({ buildId }) => buildId,
    source: 'builds',
    most: 30,
    load: rowsOf(listBuilds, 'builds', { limit: 30 }),
    sum: (rows) => `共 ${rows.length} 个`,
    redraw,
    columns: [
      { title: 'buildId', value: ({ buildId }) => buildId, class: 'code' },
      { title: '应用·版本', value: ({ appId, version }) => `${appId} @ ${version}` },
      { title: '形态', value: ({ type }) => type, cell: ({ type }) => html`<span class="tag">${type || 'web'}</span>` },
      {
        title: 'sha256',
        value: ({ sha256 }) => sha256,
        // The cell shows the first 12 characters and keeps the full hash in its tooltip; a build
        // without a hash gets a dash.
        cell: ({ sha256 }) => (sha256 ? html`<span title=${sha256}>${sha256.slice(0, 12)}…</span>` : '—'),
        class: 'code',
      },
      { title: '大小', value: ({ size }) => size, cell: ({ size }) => fileSize(size ?? 0), class: 'number' },
      {
        title: '操作',
        cell: (build) => html`<button type="button" class="small" @click=${() => release(build)}>填入发布</button>`,
        class: 'actions',
      },
    ],
    empty: '还没有登记制品。在上方填写 .vapp 路径或远程 URL 后登记。',
  });

  const register = form({
    fields: [
      { name: 'artifact', label: '制品文件路径', placeholder: '/path/to/app.vapp' },
      { name: 'artifactUrl', label: '或远程 URL', placeholder: 'https://…/app.vapp' },
    ],
    submit: '登记制品',
    busy: '登记中…',
    failed: '登记失败',
    back: () => refreshButton('builds'),
    // One of the two fields is enough; when both are filled, both are sent.
    check: ({ artifact, artifactUrl }) => (artifact || artifactUrl ? '' : '请填写制品文件路径或远程 URL'),
    async send(values) {
      // Empty fields are dropped: with only a path filled in, the body has `artifact` and no
      // `artifactUrl` key at all, rather than an empty one.
      const given = Object.fromEntries(Object.entries(values).filter(([, value]) => value));
      const reply = await ask(registerBuild, {}, given);
      if (!reply.ok) return reply;
      const { buildId, idempotent } = reply.data;
      // `register` can be used inside its own definition because `send` runs on a submit, after
      // `form` has returned.
      register.say(`已登记：${buildId || '成功'}${idempotent ? '（已存在，幂等返回）' : ''}`, 'ok');
      toast(`制品已登记${buildId ? `：${buildId}` : ''}`, 'ok');
      // Not awaited, so the form is done without waiting for the table.
      void reload('builds');
    },
  });

  return {
    id: 'builds',
    label: '制品',
    group: '资源与告警',
    enter: () => void ensure('builds'),
    draw: () => html`
      ${pageHead({ title: '制品', line: '登记 .vapp 制品供 buildId 发布复用；清单字段沿用 /env/builds' })}
      ${titled({
        title: '登记制品',
        hint: 'POST /env/builds · appId / 版本由制品清单识别',
        content: html`<div class="card">${register.element}</div>`,
      })}
      ${titled({ title: '制品清单', hint: all.hint, content: all.element })}`,
  };
}
