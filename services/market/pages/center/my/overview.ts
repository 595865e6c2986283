/*
 * Draws the first tab of the workbench: four cards that shorten what the other tabs tell and link
 * to them. The cards all read the same view, so they show one moment of the app. Submitting works
 * right here through the shared button, while uploading only leads to the versions tab, where the
 * form is.
 */
import { html, type TemplateResult } from 'lit';
import { cutPoints } from '#common/text';
import type { MyApp } from '#contracts/market-center-views';
import { dayAndTime, facts, fileSize } from '#kit';
import { card } from '../../shared/blocks.ts';
import { away, banner, empty } from '../parts.ts';
import { deployBadge, versionBadge, yesNo } from '../words.ts';
import { submitButton } from './submit.ts';

/** What matters of each tab, with the way there. */
export function overviewTab(view: MyApp): TemplateResult {
  // The ids passed in have to be keys of `TABS` in the workbench, which picks the tab by this
  // query value.
  const tab = (id: string) => `#/my/${encodeURIComponent(view.app.appId)}?tab=${id}`;
  return html`
    <div class="halves">
      ${card({ title: '最新版本', tools: html`<a href=${tab('versions')}>去版本</a>`, content: newestVersion(view) })}
      ${card({ title: '部署', tools: html`<a href=${tab('deploy')}>去部署</a>`, content: deployment(view) })}
      ${card({ title: '审核', tools: html`<a href=${tab('review')}>去审核</a>`, content: lastReview(view) })}
      ${card({
        title: '快捷操作',
        content: html`
          <p class="row ways">
            <a class="button" href=${tab('versions')}>上传新版本</a>
            ${submitButton(view, '提交审核')}
            ${away('去环境台（只读提示：本页不发布）', '/env/console/')}
          </p>
          <p class="hint">${submitHint(view)}</p>`,
      })}
    </div>`;
}

/**
 * Takes the first entry as the newest, so it relies on the list coming newest first. An empty list
 * leaves `newest` undefined and gets the hint to upload.
 */
function newestVersion({ versions: [newest] }: MyApp): TemplateResult {
  if (!newest) return empty('还没有版本', '去「版本」页签上传');
  return facts([
    ['版本', `v${newest.version}`],
    ['状态', versionBadge(newest.state)],
    ['大小', fileSize(newest.size)],
    ['上传', dayAndTime(newest.uploadedAt)],
    ['说明', newest.changelog],
  ]);
}

function deployment({ deploy }: MyApp): TemplateResult {
  // Answered before the facts, so that an unreachable environment service isn't drawn as an app
  // that runs nowhere.
  if (deploy.state === 'unknown') return banner('info', '部署状态未知：环境服务不可达，这不是未部署。');
  return facts([
    ['状态', deployBadge(deploy.state)],
    ['运行版本', deploy.matchedVersion],
    ['是否最新', yesNo(deploy.isLatest)],
    ['环境', deploy.envs.map(({ name }) => name).join('、')],
  ]);
}

/**
 * A missing comment is cut as an empty text, and a long one after 60; the review tab shows it
 * whole.
 */
function lastReview({ review: { latest } }: MyApp): TemplateResult {
  if (!latest) return empty('还没有审核结论', '送审后才有');
  return facts([
    ['审核人', latest.by],
    ['时间', dayAndTime(latest.at)],
    ['意见', cutPoints(latest.comment ?? '', 60)],
  ]);
}

/**
 * `canSubmit` decides first, as it does for the button beside this text. `pending` only chooses
 * between the two reasons for a refusal.
 */
function submitHint({ review: { canSubmit, pending } }: MyApp): string {
  if (canSubmit) return '当前版本可送审';
  return pending ? '有版本在审核中，暂不可再送审' : '当前版本状态不允许送审';
}
