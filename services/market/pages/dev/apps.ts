/*
 * Shows the developer's apps in a table, with the state of the newest version and the way to
 * submit it for review. `show` puts the rows in at once; the sizes follow one by one from a
 * separate request per app. Submitting reports its outcome in a toast and has the caller reload
 * after success.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { OwnApp } from '#contracts/market-people';
import { type DataTable, dataTable, dayAndTime, failureText, fileSize, toastFor, whileBusy } from '#kit';
import { loadApp, submitVersion } from '../calls/apps.ts';
import { asDeveloper } from '../calls/people.ts';
import { openVersions, rejectionOf, statusBadge } from './versions.ts';

export const toast = toastFor(4200);

interface Ways {
  /** Asks the market anew for what is shown. */
  reload: () => Promise<void>;
  upload: () => void;
}

/** The developer's apps, each with where its newest version stands. */
export function ownApps({ reload, upload }: Ways): Pick<DataTable<OwnApp>, 'element' | 'show'> {
  const sizes = new Map<string, string>();
  const table = dataTable<OwnApp>({
    label: '应用列表',
    key: ({ appId }) => appId,
    columns: [
      {
        title: '应用',
        class: 'long',
        value: ({ name, appId }) => `${name} ${appId}`,
        cell: ({ name, appId }) => html`<strong>${name}</strong><div class="hint">${appId}</div>`,
      },
      {
        title: '版本',
        // Counts the listed versions where the market gives no count.
        cell: ({ latestVersion, versionCount, versions }) =>
          html`v${latestVersion}<div class="hint">共 ${versionCount ?? versions.length} 个版本</div>`,
      },
      { title: '状态', value: ({ versions }) => versions[0]?.status, cell: stateOf },
      { title: '大小', cell: (app) => sizes.get(nameOf(app)) ?? '—' },
      { title: '更新时间', value: ({ updatedAt }) => dayAndTime(updatedAt) },
      { title: '操作', class: 'actions', cell: (app) => actions(app, reload) },
    ],
    empty: () => html`
      <div class="empty">
        <h3>还没有应用</h3>
        <p>点右上角「上传 .vapp」，填 appId + 版本号并选文件，上传后会出现在这里。</p>
        <button type="button" @click=${upload}>上传 .vapp</button>
      </div>`,
  });

  /** The developer's own list doesn't say how large a version is. */
  async function fillSize(app: OwnApp): Promise<void> {
    const reply = await loadApp(app.appId);
    // A failed request leaves the dash; the size is an extra and not worth a message.
    if (!reply.ok) return;
    const newest = reply.data.versions.find(({ version }) => version === app.latestVersion);
    sizes.set(nameOf(app), fileSize(newest?.size));
    // The map is no part of the rows, so the table has to be told to draw again.
    table.redraw();
  }

  return {
    element: table.element,
    show(apps) {
      table.show(apps);
      // Not awaited: the requests run side by side, and the list is readable before they end.
      for (const app of apps) void fillSize(app);
    },
  };
}

const nameOf = ({ appId, latestVersion }: OwnApp) => `${appId}@${latestVersion}`;

/**
 * Relies on the versions standing newest first. An app without versions gets a dash and no
 * rejection.
 */
function stateOf({ versions: [newest] }: OwnApp): TemplateResult {
  const rejection = rejectionOf(newest);
  return html`
    ${statusBadge(newest?.status)}
    ${rejection ? html`<div class="rejection cut" title=${rejection}>驳回：${rejection}</div>` : nothing}`;
}

/**
 * A version in development or taken offline can be submitted; one in review shows that it waits,
 * and a published one offers just the version list.
 */
function actions(app: OwnApp, reload: Ways['reload']): TemplateResult {
  const status = app.versions[0]?.status;
  const submit = whileBusy(() => submitNewest(app, reload));
  return html`
    ${status === 'review' ? html`<span class="muted">等待审核</span>` : nothing}
    <button type="button" class="small" @click=${() => openVersions(app)}>版本</button>
    ${
      status === 'dev' || status === 'offline'
        ? html`<button type="button" class="small" @click=${submit}>提交审核</button>`
        : nothing
    }`;
}

async function submitNewest(app: OwnApp, reload: Ways['reload']): Promise<void> {
  // If the developer's session has ended, `asDeveloper` signs in anew and submits a second time.
  const reply = await asDeveloper(() => submitVersion(app.appId, app.latestVersion));
  if (!reply.ok) {
    // The market's own words count only if there was an answer; with status 0 the general text
    // says that it couldn't be reached.
    const why = reply.message && reply.status ? reply.message : failureText(reply, '', '应用市场不可达');
    return toast(`提交失败：${why}`, 'bad');
  }
  toast(`已提交审核：${nameOf(app)}`, 'ok');
  await reload();
}
