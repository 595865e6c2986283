/*
 * Shows the environment in which a submitted version is tried out, and lets it be rebuilt.
 * `stagingCard` loads it, draws it through `found` and loads it again after a rebuild, while the
 * functions below turn the answer into rows and tags. Both calls name the app alone; the version
 * serves to tell whether the environment runs what was submitted.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { ReviewEnvView, VersionPlace } from '#contracts/market-apps';
import { dayAndTime, facts, mount, statusTag, toast } from '#kit';
import { rebuildReviewEnv, reviewEnvOf } from '../../calls/apps.ts';
import { whyNot } from '../../calls/market.ts';
import { card, loaded } from '../parts.ts';
import { seesEnvironments } from '../session.ts';

const NONE: Record<string, string> = {
  env_not_configured: '本实例未配置环境管理（MARKET_ENV_BASE），送审不会阻塞。',
  no_review_env: '还没有审核环境（打开或重建后创建）。',
};

/** The place in which reviewers try a version out. */
export function stagingCard({ appId, version }: VersionPlace): HTMLElement {
  const element = document.createElement('div');
  const found = loaded(
    '读取审核环境…',
    (signal) => reviewEnvOf(appId, signal),
    () => redraw(),
  );
  let rebuilding = false;
  const rebuild = async () => {
    rebuilding = true;
    redraw();
    const reply = await rebuildReviewEnv(appId);
    // Two things can fail: the request, or the rebuild it reports on. The second brings its reason
    // in the data, the first is put into words by `whyNot`.
    if (reply.ok && reply.data.ok) toast('审核环境已重建并部署当前送审版本', 'ok');
    else toast(`重建审核环境失败：${reply.ok ? reply.data.error || '未知原因' : whyNot(reply)}`, 'bad');
    // Reset before the load, so that what is drawn from then on has a button that can be pressed
    // again.
    rebuilding = false;
    await found.load();
  };
  // A function, so that each draw reads `rebuilding` afresh.
  const button = () =>
    html`<button type="button" class="small" ?disabled=${rebuilding} @click=${rebuild}>${rebuilding ? '重建中…' : '重建'}</button>`;
  const redraw = mount(element, () =>
    card({
      title: '审核环境',
      hint: '审核员看到的就是这一版包跑起来的环境',
      content: found.shown((environment) => stagingView(environment, version, button())),
    }),
  );
  void found.load();
  return element;
}

function stagingView(environment: ReviewEnvView, version: string, again: TemplateResult): TemplateResult {
  const { envId, error, cleanedAt, cleanupError, consoleUrl } = environment;
  // Without an ID there are no facts to list. A reason found in `NONE` gets its own sentence,
  // another is shown as it came.
  if (!envId) {
    const why = NONE[error ?? ''] ?? `没有审核环境：${error || '未知原因'}`;
    return html`<p class="row"><span class="grow">${why}</span>${again}</p>`;
  }
  const cleaned = cleanedAt ? html` 已回收 ${dayAndTime(cleanedAt)}` : nothing;
  return html`
    ${facts([
      ['环境 ID', html`<code>${envId}</code>`],
      ['版本', versionOf(environment, version)],
      ['运行状态', html`${stateTag(environment)}${cleaned}`],
      ...(cleanupError ? [['回收失败', cleanupError] as const] : []),
    ])}
    <p class="row links">
      ${seesEnvironments() ? environmentConsole(consoleUrl) : nothing}
      ${again}
    </p>`;
}

/** An app has one environment for all of its versions. */
function versionOf({ version: running }: ReviewEnvView, submitted: string): string {
  // With 1.1 running and 1.2 submitted it reads `v1.1，不是送审的 v1.2`. Where no running version is
  // given, the submitted one is shown.
  if (!running || running === submitted) return `v${submitted}`;
  return `v${running}，不是送审的 v${submitted}`;
}

const environmentConsole = (address: string) =>
  html`<a class="button small" href=${address || '/env/admin/#/env'} target="_blank" rel="noopener">打开环境控制台</a>`;

const STATES: Record<string, string> = { running: '运行中', stopped: '已停止' };

function stateTag({ ok, status, error }: ReviewEnvView): TemplateResult {
  // A failed deployment outweighs whatever status there is. Below, a status that `STATES` doesn't
  // know is shown raw, and only `running` is tagged `ok`.
  if (!ok) return statusTag('bad', `部署未成功：${error || '未知原因'}`);
  return statusTag(status === 'running' ? 'ok' : 'info', status ? (STATES[status] ?? status) : '已创建');
}
