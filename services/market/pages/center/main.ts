// The app center's workbench: what administrators, reviewers and developers see of the market in one place.
import { html, render, type TemplateResult } from 'lit';
import { type CenterSession, centerSession } from '#contracts/market-center-views';
import { consoleFrame, type Reply, readAddress } from '#kit';
import { askMarket, whyNot } from '../calls/market.ts';
import { summary } from './overview.ts';
import { here, mayOpen, page } from './session.ts';
import { viewsHere } from './views.ts';

const ROLES: Record<CenterSession['role'], readonly [role: string, stage: string]> = {
  admin: ['管理员', '阶段 3 · 环境管理'],
  reviewer: ['审核员', '阶段 4 · 审核员'],
  dev: ['开发者', '阶段 2 · 开发者工作台'],
};

const ELSEWHERE = [
  { href: '/market/', label: '市场门面' },
  { href: '/market/console/', label: '市场控制台' },
  { href: '/market/dev/', label: '开发者入口' },
  { href: '/env/console/', label: '环境台（可操作）' },
];

const reply = await askMarket(centerSession);
document.getElementById('starting')!.remove();
if (reply.ok) open(reply.data);
else render(gate(reply), document.body);

function open(session: CenterSession): void {
  Object.assign(here, session);
  const [role, stage] = ROLES[here.role];
  const frame = consoleFrame({
    title: '应用中心',
    subtitle: '市场 · 我的应用 · 环境，一个后台',
    documentTitle: 'Tarnello 应用中心',
    navigation: 'column',
    views: viewsHere,
    environment: () => `环境 ${here.environmentId || '—'}`,
    ways: () => ELSEWHERE,
    person: { name: here.actor || '—', role },
    bar: () => html`<span>${stage}</span>`,
    foot: () => html`应用中心 · 阶段 3<br>管理员可建环境/设类型；开发者可上传/送审`,
    // Reviewers begin with what waits for them.
    rewrite: (hash) => (here.role === 'reviewer' && !readAddress(hash).path.length ? '#/reviews' : hash),
  });
  page.redraw = frame.redraw;
  const [view = ''] = readAddress().path;
  // The number beside the name of the review center; these two views ask for it themselves.
  if (mayOpen('reviews') && view !== 'overview' && view !== 'reviews') summary.load();
}

/** The page has no log-in of its own. */
function gate(reply: Reply<unknown>): TemplateResult {
  const why =
    reply.status === 401
      ? '应用中心复用现有身份（管理员 /market/console/，开发者 /market/dev/），不另设登录。'
      : `会话读取失败：${whyNot(reply)}`;
  return html`
    <main class="card gate">
      <h1>需要登录</h1>
      <p role="status">${why}</p>
      <p class="row ways">
        <a class="button primary" href="/market/console/">去管理员登录 →</a>
        <a class="button" href="/market/dev/">开发者入口 →</a>
      </p>
    </main>`;
}
