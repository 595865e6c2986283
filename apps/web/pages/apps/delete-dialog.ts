/*
 * Deletes an app after the user confirms, or explains why it can't be deleted. An adopted app is
 * checked against its state first, and one outside the deletable list gets a dialog whose delete
 * button is disabled. Otherwise the form's `send` runs the removal, which clears the market record
 * before the local files and then refreshes the list. The removal gives an empty text on success
 * and the words for the failure otherwise.
 */
import { html } from 'lit';
import type { AppListItem, AppState } from '#contracts/apps';
import { dialog, type Form, failureText, formDialog, type Reply } from '#kit';
import { displayName } from '../cards/app-words.ts';
import { deleteApp } from '../data/apps/apps.ts';
import { deleteMarketRecord } from '../data/apps/publishing.ts';
import { forgetStatus, loadApps } from './list.ts';
import { closePreview } from './preview.ts';
import { stateOf } from './state.ts';

const TITLE = '删除应用';

/** An adopted app can go as long as nobody has ever got it from the market. */
export const DELETABLE_STATES: readonly AppState[] = ['adopted', 'submitted', 'returned', 'unknown'];

/** Asks before an app is deleted: a draft here alone, an adopted one at the market first. */
export async function openDelete(app: AppListItem): Promise<void> {
  const state = app.adopted ? stateOf(app.name) : 'draft';
  if (app.adopted && !DELETABLE_STATES.includes(state)) return refuse(app, state);
  await formDialog({
    title: TITLE,
    subtitle: '不可恢复',
    fields: [],
    note: () => html`<p>${app.adopted ? adoptedText(app) : draftText(app)}</p>`,
    submit: [{ id: 'delete', label: '删除', danger: true }],
    busy: '正在删除…',
    send: (_values, _button, { say }) => remove(app, say),
  });
}

const draftText = (app: AppListItem) => `只删本机草稿「${displayName(app)}」，不影响市场已上架版本。`;

function adoptedText(app: AppListItem): string {
  const what = `将删除「${displayName(app)}」（${app.name}）的本地工作区文件，以及市场上所有未发布的版本与制品，不可恢复。`;
  return `${what}已上架的应用不能用这里删：请先用「详情 → 版本」下架。`;
}

function refuse(app: AppListItem, state: AppState): void {
  const word = state === 'published' ? '上架' : '下架';
  const why = `「${displayName(app)}」已经在市场${word}，不能这样删除——已发布的版本要留档。`;
  const shown = dialog({
    title: TITLE,
    subtitle: '不可恢复',
    content: () => `${why}请先在「详情 → 版本」里下架，再回来删除应用。`,
    foot: () => html`<button type="button" @click=${() => shown.close()}>取消</button>
      <button type="button" class="primary danger" disabled>不能删除</button>`,
  });
}

/** Gives what went wrong. A second attempt takes up where the first one stopped. */
async function remove(app: AppListItem, say: Form<[]>['say']): Promise<string> {
  let isOffMarket = false;
  if (app.adopted) {
    say('正在删除市场里未发布的记录…');
    const reply = await deleteMarketRecord(app.name);
    // A 404 means that the market holds no such record, so the local files can go. That is also
    // what lets a second attempt pass this step when the first one failed only on the local files.
    if (!reply.ok && reply.status !== 404) return deleteFailureText(reply);
    isOffMarket = reply.ok;
    say(isOffMarket ? '市场记录已删除，正在清理本地文件…' : '市场里已经没有这条记录，正在清理本地文件…');
  }
  const reply = await deleteApp(app.name, app.adopted !== null);
  const isGone = reply.body?.reason === 'app_not_found'; // another window was faster
  if (!reply.ok && !isGone) {
    const fault = deleteFailureText(reply);
    return isOffMarket ? `市场记录已删除，但本地文件没删掉：${fault}（可再点一次「删除」重试）` : fault;
  }
  // Reached only when the app is gone locally, by this call or another window's. The list is
  // loaded last, after the app's preview and status have been dropped.
  closePreview(app.name);
  forgetStatus(app.name);
  await loadApps();
  return '';
}

const REASONS: Record<string, string> = {
  app_published: '这个应用已经发布过，不能直接删除；请先在「版本」里下架。',
  not_owner: '这个应用不属于当前账号，不能删除。',
  version_locked: '这个版本已送审/已发布，不能删除。',
  market_unreachable: '应用中心连不上，稍后再试。',
};

function deleteFailureText(reply: Reply<unknown>): string {
  // The table is used only if there is a status and the reply has no message of its own. A reason
  // such as `not_owner` then gives its sentence; a reason that isn't listed gives undefined and
  // falls through to the general text.
  const known = reply.status && !reply.message && REASONS[String(reply.body?.reason)];
  return known || failureText(reply, '删除失败', '网关不可达，稍后再试。');
}
