/*
 * Puts the page of releases together: upload panel, figures, status tabs, table and audit trail.
 * One load fills `all` and `gates`; figures, rows and the review dialog draw on these, so changing
 * the tab asks the service nothing. The buttons of a row hand over to the steps and the review,
 * and once one of these was gone through with, both tables are loaded again. Nothing here watches
 * the state, so whatever changes it must end in `redraw`, directly or through the loader.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { cutPoints } from '#common/text';
import type { ReleaseStatus, ReviewGate } from '#contracts/releases';
import { dataTable, dayAndTime, orDash, pageHead, statTiles, tabs, type View, whileBusy } from '#kit';
import { formatBytes } from '../../src/landing/texts.ts';
import { auditTrail } from './audit.ts';
import { listReleases, type Release } from './data.ts';
import { isRejected, statusOf } from './names.ts';
import { review } from './review.ts';
import { download, removeBuild, republish, submit, supersede, takeOffline } from './steps.ts';
import { uploadForm } from './upload.ts';

type Filter = ReleaseStatus | '';

const FILTERS: { id: Filter; label: string }[] = [
  { id: 'review', label: '待评审' },
  { id: 'dev', label: '开发版' },
  { id: 'published', label: '发布版' },
  { id: 'offline', label: '已下架' },
  { id: '', label: '全部' },
];

const NOTES_SHOWN = 42;

/** The whole road of the client's installer on one page. `changed` is told whenever the list was loaded. */
export function releases(redraw: () => void, changed: () => void): View {
  let all: readonly Release[] | null = null;
  let gates: readonly ReviewGate[] = [];
  let filter: Filter = 'review';
  let isUploading = false;
  // Callable only once a list has come, since `all` is null until then.
  const shown = () => all!.filter(({ status }) => !filter || status === filter);

  const table = dataTable<Release>({
    label: '版本',
    key: ({ version }) => version,
    async load(signal) {
      const reply = await listReleases(signal);
      // A failed load leaves before any state is touched, so the last list, its gates and the
      // figures stay.
      if (!reply.ok) return reply;
      const isFirst = all === null;
      all = reply.data.releases;
      gates = reply.data.gates;
      // The page opens on what awaits review. If the first list has nothing there, it moves to the
      // tab of all releases. Later loads keep the chosen tab even when it has run empty.
      if (isFirst && shown().length === 0) filter = '';
      changed();
      redraw();
      // The table gets the filtered rows only, while `all` keeps the rest for the figures and the
      // other tabs.
      return shown();
    },
    columns: [
      { title: '版本', value: ({ version }) => version, cell: nameOf, class: 'long' },
      { title: '状态', value: ({ status }) => status, cell: statusOf },
      { title: '平台', value: ({ platform }) => platform },
      { title: '大小', value: ({ size }) => size, cell: ({ size }) => formatBytes(size), class: 'number' },
      { title: '构建', cell: buildOf, class: 'code wide-only' },
      { title: '时间', value: timeOf, class: 'wide-only' },
      { title: '下载', value: ({ downloads }) => downloads ?? 0, class: 'number' },
      { title: '操作', cell: actionsOf, class: 'actions' },
    ],
    empty: '该状态下没有版本。',
    loading: '加载中…',
  });
  const audit = auditTrail();
  // A step can add to the audit trail as well as change the list, so both are fetched, the trail
  // after the table.
  const reload = async () => {
    await table.load();
    await audit.load();
  };
  // Made once and not in `draw`: the same element is put back at each redraw, so what was typed
  // survives closing the panel.
  const upload = uploadForm(() => void reload());

  const toggleUpload = () => {
    isUploading = !isUploading;
    redraw();
  };

  function pick(next: Filter): void {
    filter = next;
    // Before the first list there is nothing to show; the choice is kept, and the loader filters
    // by it.
    if (all) table.show(shown());
    redraw();
  }
  async function judge(release: Release): Promise<void> {
    const decision = await review(release, gates);
    if (!decision) return;
    // Follows the release to where it now belongs: an approved one is published, a rejected one
    // still has the status `review`. This must come before the reload, whose loader reads the
    // filter.
    filter = decision === 'approve' ? 'published' : 'review';
    await reload();
  }
  function actionsOf(release: Release): TemplateResult {
    const button = (label: string, click: (event: Event) => unknown, title = '') =>
      html`<button type="button" class="small" title=${title || nothing} @click=${click}>${label}</button>`;
    // A step gives false when the user backed out, and then nothing is loaded. One that the
    // service refused still gives true, so the list is fetched anew in that case too.
    const take = (step: (release: Release) => Promise<boolean>) => async () => {
      if (await step(release)) await reload();
    };
    const judging = (label: string) => button(label, () => judge(release));
    const removing = button('删除', take(removeBuild));
    const steps: Record<ReleaseStatus, () => unknown> = {
      // Submitting is the one step here that opens no dialog first: the click itself sends the
      // request.
      dev: () => [button('提交评审', whileBusy(take(submit))), removing],
      // A rejected release can be judged again or deleted; one that still waits can only be
      // judged.
      review: () => (isRejected(release) ? [judging('重新评审'), removing] : judging('评审')),
      published: () => [
        button('下架', take(takeOffline)),
        button('取代重发', take(supersede), '字节修正：归档这条发布记录与安装包，同号可重新上传发布'),
      ],
      offline: () => button('回滚为当前', take(republish)),
    };
    // A status without an entry in `steps` leaves the row with its download alone.
    return html`<div class="row">${steps[release.status]?.()}${downloadOf(release)}</div>`;
  }

  return {
    id: 'releases',
    label: '版本',
    enter: () => void reload(),
    draw: () => html`
      ${pageHead({
        title: '版本',
        tools: html`<button type="button" class=${isUploading ? '' : 'primary'} aria-expanded=${isUploading}
          @click=${toggleUpload}>上传开发版</button>`,
      })}
      ${isUploading ? uploadPanel(upload) : nothing}
      ${statTiles(figures(all))}
      ${tabs('状态', FILTERS, filter, pick)}
      ${table.element}
      <details class="card">
        <summary>审计流水（最近 100 条）</summary>
        ${audit.element}
      </details>`,
  };
}

function uploadPanel(form: HTMLElement): TemplateResult {
  return html`
    <section class="card upload-panel" aria-label="上传">
      <p class="hint">开发版版本号必须是 <code>X.Y.Z-dev.N</code> 。上传时会先算 sha256 再用本机私钥签名；只有签名通过的包才能进入评审。</p>
      ${form}
    </section>`;
}

/** Nobody knows them before the list has come. */
function figures(all: readonly Release[] | null) {
  // Counts over the whole list, whatever tab is open. A 0 therefore means that there are none,
  // while the dash means that no list has come.
  const count = (wanted: ReleaseStatus) => all?.filter(({ status }) => status === wanted).length ?? '—';
  return [
    { label: '开发版', value: count('dev') },
    { label: '待评审', value: count('review') },
    { label: '发布版', value: count('published') },
    { label: '已下架', value: count('offline') },
    { label: '累计下载', value: all?.reduce((sum, { downloads }) => sum + (downloads ?? 0), 0) ?? '—' },
  ];
}

function nameOf({ version, notes = '', overwrittenBy }: Release): TemplateResult {
  return html`
    <strong>${version}</strong>
    <div class="hint">${cutPoints(notes, NOTES_SHOWN)}</div>
    ${overwrittenBy ? html`<div class="fault">安装包已被 ${overwrittenBy} 覆盖，不能发布</div>` : nothing}`;
}

/** A whole commit id is longer than the column. */
function buildOf({ build }: Release): TemplateResult {
  return html`<div class="build cut" title=${String(build?.commit ?? '')}>${orDash(build?.commit)}</div>`;
}

function timeOf({ publishedAt, review, createdAt }: Release): string {
  // Takes the furthest point reached: publication, else submission for review, else creation. A
  // release submitted but not published shows when it was submitted.
  return dayAndTime(publishedAt ?? review?.submittedAt ?? createdAt);
}

/** The object storage answers no script of this page, so there the browser itself follows the link. */
function downloadOf(release: Release): TemplateResult {
  if (release.storage === 'r2') {
    return html`<a class="button small" href="/release/dl/${encodeURIComponent(release.version)}">下载</a>`;
  }
  return html`<button type="button" class="small" @click=${whileBusy(() => download(release))}>下载</button>`;
}
