/*
 * Chooses the console's navigation by the operator's role. Reviewers get the review page alone, an
 * operator without rights gets a page that says so, and other roles get all views in labelled
 * groups. The pages are built at each call, so a change of role needs a new call to take effect.
 */
import { pageState, type View, type ViewLink } from '#kit';
import { pageApps } from './apps/view.ts';
import { pageAudit } from './audit/view.ts';
import { pageCatalog } from './catalog/view.ts';
import { pageDataApprovals } from './data-approvals/view.ts';
import { pageDevs } from './developers/view.ts';
import { pageFeatured } from './featured/view.ts';
import { pageKeys } from './keys/view.ts';
import { pageOverview } from './overview/view.ts';
import { pageReviews } from './reviews/view.ts';
import { operatorRole } from './session.ts';
import { pageSystem } from './system/view.ts';
import { pageUsers } from './users/view.ts';

const ELSEWHERE: ViewLink[] = [
  { href: '/market/', label: '市场门面' },
  { href: '/market/dev/', label: '开发者入口' },
  { href: '/env/console/', label: '环境管理' },
  { href: '/data/admin/', label: '数据资产' },
  { href: '/release/console/', label: '发布台' },
  { href: '/market/api/v1/health', label: '健康检查' },
];

/** What the person at the console finds in the navigation. */
export function viewsHere(): (View | ViewLink)[] {
  const role = operatorRole();
  if (role === 'review') return [pageReviews()];
  if (role === 'none') return [noReviews];
  // Reached by every role value not caught above, so a new restricted role needs its own branch
  // before this one.
  return [
    pageOverview(),
    ...grouped('应用', [pageApps(), pageReviews(), pageKeys(), pageDataApprovals(), pageCatalog(), pageFeatured()]),
    ...grouped('用户与权限', [pageDevs(), pageUsers()]),
    ...grouped('集成', ELSEWHERE),
    ...grouped('系统', [pageAudit(), pageSystem()]),
  ];
}

/**
 * Copies each member before adding the group, which leaves shared objects such as the `ELSEWHERE`
 * links unchanged.
 */
const grouped = (group: string, members: (View | ViewLink)[]) => members.map((member) => ({ ...member, group }));

/**
 * Has no `enter`, so choosing it loads nothing and asks the server for nothing.
 */
const noReviews: View = {
  id: 'reviews',
  label: '审核中心',
  draw: () =>
    pageState({
      state: 'forbidden',
      text: '当前账号没有审核权限',
      more: '请联系管理员在「使用者与授权」里把「应用市场」设为「审核员」，或退出后换一个账号。',
    }),
};
