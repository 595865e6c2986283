/*
 * Holds the upload form for an app's next version, the rule by which that version has to be
 * higher, and the tab that lists versions above the form. The form is created apart from the tab
 * and handed in, so that redrawing the tab keeps its input. Its owner calls `follow` after fresh
 * data, which moves the lower bound for the next upload.
 */
import { html, type TemplateResult } from 'lit';
import { compareVersions } from '#common/versions';
import { isValidVersion } from '#contracts/manifest';
import type { MyApp } from '#contracts/market-center-views';
import { dayAndTime, fileSize, form, goTo, orDash, toast, uploadField } from '#kit';
import { uploadAddress } from '../../calls/apps.ts';
import { card } from '../../shared/blocks.ts';
import { empty, rowsTable } from '../parts.ts';
import { writeFault } from '../session.ts';
import { versionBadge } from '../words.ts';

/** The form for an app's next version. It outlives every redraw, with what was typed and chosen. */
export interface Upload {
  readonly appId: string;
  readonly element: HTMLElement;
  /** Tells the newest version there is, which the next one has to exceed. */
  follow(version: string | undefined): void;
}

export function uploadForm(appId: string, given: string | undefined): Upload {
  // Shared by the note, the check and `follow`. Both readers look it up when they run, so a later
  // `follow` reaches them without a new form.
  let newest = given;
  const file = uploadField({ accept: '.vapp,.zip', wrongFile: '请选择 .vapp / .zip 文件' });
  const inner = form({
    fields: [
      { name: 'version', label: '版本号', placeholder: '版本号，如 1.0.1', value: newest ?? '1.0.0' },
      { name: 'file', label: '安装包', control: file },
    ],
    submit: '上传',
    busy: '上传中…',
    note: () => html`
      <p class="hint">调用现有 PUT /market/api/v1/artifacts/:appId/:version；版本号必须大于当前最新 ${orDash(newest)}</p>`,
    // An empty text means that all is well. The format is checked first, because `exceeds`
    // compares three numbers. An app without versions has no lower bound, so any valid version
    // passes.
    check({ version, file: chosen }) {
      if (!isValidVersion(version)) return '版本号不合法：需要 x.y.z';
      if (newest && !exceeds(version, newest)) return `版本号必须大于当前最新 ${newest}`;
      return chosen ? '' : '请选择 .vapp / .zip 文件';
    },
    // Returning nothing means success; a text is the fault to show. A reply without a status has
    // no HTTP answer to explain, so its own message is used.
    async send({ version }) {
      const headers = { 'content-type': 'application/octet-stream' };
      const reply = await file.send(uploadAddress(appId, version), { headers });
      if (reply.ok) return;
      return reply.status ? writeFault('上传', reply) : `上传异常：${reply.message}`;
    },
    // Only the chosen file is cleared here, so that the same package isn't sent again by accident.
    done({ version }) {
      toast(`已上传 v${version}`, 'ok');
      file.clear();
      goTo(`#/my/${encodeURIComponent(appId)}?tab=versions`);
    },
  });
  return {
    appId,
    element: inner.element,
    follow(version) {
      newest = version;
      // Without the redraw the note would go on naming the former version.
      inner.redraw();
    },
  };
}

/** Whether the three numbers of a version are higher; what follows them doesn't count. */
export function exceeds(version: string, other: string): boolean {
  // The limit of 3 drops whatever follows the third number: `2.0.0-rc1` splits into 2, 0, 0 and is
  // compared as `2.0.0`. So `1.0.1-rc2` doesn't exceed `1.0.1-rc1`.
  const core = (text: string) => text.split(/[-+.]/, 3).join('.');
  return compareVersions('numbers')(core(version), core(other)) > 0;
}

export function versionsTab({ app, versions }: MyApp, upload: Upload): TemplateResult {
  const review = `#/my/${encodeURIComponent(app.appId)}?tab=review`;
  // The cells follow the order of the column titles below. Only the first eight characters of the
  // checksum are shown, or a dash without one.
  const rows = versions.map((row) => [
    `v${row.version}`,
    versionBadge(row.state),
    fileSize(row.size),
    html`<code>${orDash(row.sha256?.slice(0, 8))}</code>`,
    dayAndTime(row.uploadedAt),
    row.reviewCount,
    html`<a href=${review}>看审核</a>`,
  ]);
  return html`
    ${card({
      title: '版本',
      hint: '旧 status 不改语义，这里是只读投影',
      content: rows.length
        ? rowsTable('版本', ['版本', '状态', '大小', 'sha256', '上传', '审核次数', ''], rows)
        : empty('还没有版本', '用下面的表单上传第一个 .vapp'),
    })}
    ${card({ title: '上传新版本', hint: '不新增上传接口', content: upload.element })}`;
}
