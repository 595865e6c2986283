/*
 * Gathers what is known of an app into cards: a summary, its abilities, its technical data and the
 * storefront settings. The detail and the catalogue are awaited together, while the number of
 * environments is asked on the side and redraws the drawer when it arrives. Loading also writes
 * the app's name into the object that the tabs share. Saving the settings loads this tab and the
 * list behind the drawer again.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { AdminAppDetail } from '#contracts/market-admin';
import { dayAndTime, facts, fileSize, orDash } from '#kit';
import { showApp } from '../../../calls/admin.ts';
import { pill, statusPill, versionPill } from '../../../shared/pills.ts';
import { readCatalog } from '../../catalog/catalog.ts';
import { redrawDrawer } from '../../linked-drawer.ts';
import { card, loaded } from '../../parts.ts';
import { manifestText } from '../../reviews/texts.ts';
import { boundEnvironments } from './environments.ts';
import { presentationForm } from './presentation.ts';
import type { OpenApp, Tab } from './tab.ts';

/** What an app is, what it may do, and how the storefront shows it. */
export function overviewTab(open: OpenApp): Tab {
  const { appId } = open;
  // Made at the first draw and reused from then on. A redraw, for instance when the number of
  // environments comes in, would otherwise replace the form and lose what somebody has typed.
  let presentation: HTMLElement | undefined;
  // Held apart from the loaded value because it arrives on its own. The dots stand until the first
  // answer, and a reload keeps the earlier text until the next one.
  let environments = '…';
  const countEnvironments = async (signal: AbortSignal) => {
    const reply = await boundEnvironments(appId, signal);
    // After an abort the drawer may be showing something else, so neither the text nor the drawing
    // is touched.
    if (signal.aborted) return;
    environments = reply.ok ? `${reply.data.length} 个` : '—（环境台不可达）';
    redrawDrawer();
  };
  const found = loaded<AdminAppDetail>('加载概览…', async (signal) => {
    void countEnvironments(signal); // another service, which may take long
    // The catalogue's result is not looked at, so only the detail's reply decides between success
    // and failure. It is awaited all the same, so that it has settled before the form is first
    // made.
    const [detail] = await Promise.all([showApp(appId, signal), readCatalog(signal)]);
    if (!detail.ok) return { ...detail, data: undefined };
    const { app } = detail.data;
    open.name = app.name || appId;
    return { ...detail, data: app };
  });
  const saved = async () => {
    await Promise.all([found.load(), open.changed()]);
  };
  return {
    load: found.load,
    draw: () =>
      found.shown((app) => {
        presentation ??= presentationForm(app, saved);
        return html`
          ${summary(app, environments)} ${abilities(app)} ${technical(app)}
          ${card({
            title: '运营设置',
            hint: '只影响门面展示，不改包、不改审核状态、不需要重新审核',
            content: presentation,
          })}`;
      }),
  };
}

/**
 * The environments come as a finished text, since they are no part of the app's detail and may
 * still be unknown when this is drawn.
 */
function summary(app: AdminAppDetail, environments: string): TemplateResult {
  const { owner, latestVersion, latestStatus, publishedVersion, reviewPending, description } = app;
  return card({
    title: '应用概览',
    hint: statusPill(app.status),
    content: html`
      ${facts([
        ['appId', html`<code>${app.appId}</code>`],
        ['开发者', owner ? `${owner.name} ${owner.email}` : '平台代传'],
        ['分类', app.category?.name || '其他'],
        ['当前版本', html`v${latestVersion || '—'} ${latestStatus ? versionPill(latestStatus) : nothing}`],
        ['已上架版本', publishedVersion ? `v${publishedVersion}` : '未上架'],
        ['状态', html`${statusPill(app.status)} ${reviewPending ? pill('review', '有新版本待审') : nothing}`],
        ['更新时间', dayAndTime(app.updatedAt)],
        ['绑定环境', environments],
        ['累计下载', app.downloads ?? 0],
      ])}
      <p class="below">${description || '（无说明）'}</p>`,
  });
}

/**
 * Takes the first entry as the latest version, which relies on the list coming newest first. An
 * app without versions gives undefined, and the optional chaining carries that through.
 */
function abilities({ versions: [latest] }: AdminAppDetail): TemplateResult {
  return card({
    title: '能力与数据范围',
    hint: '来自最新版本 manifest',
    content: html`<p>${manifestText(latest?.manifest)}</p>${folded('原始 manifest（只读）', latest?.manifest)}`,
  });
}

function technical({ versions: [latest] }: AdminAppDetail): TemplateResult {
  // Any value other than ed25519, a missing one included, is shown as unsigned.
  const signed = latest?.signature === 'ed25519';
  return card({
    title: '技术信息',
    hint: '仅管理员可见',
    content: html`
      ${facts([
        ['sha256', html`<code>${orDash(latest?.sha256)}</code>`],
        ['签名', signed ? pill('ok', '已签名') : pill('muted', '未签名')],
        ['artifactFormat', latest?.artifactFormat || 'vapp'],
        ['制品大小', fileSize(latest?.size)],
        ['版本状态', latest && versionPill(latest.status)],
      ])}
      ${folded('pipeline', latest?.pipeline)} ${folded('envDeploy', latest?.envDeploy)}`,
  });
}

/**
 * JSON.stringify gives undefined for undefined, so the fallback makes a missing value appear as
 * the word null instead of an empty box.
 */
const folded = (name: string, value: unknown) =>
  html`<details class="below"><summary>${name}</summary><pre>${JSON.stringify(value ?? null, null, 2)}</pre></details>`;
