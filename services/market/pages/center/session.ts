import type { CenterSession } from '#contracts/market-center-views';
import { type Reply, readAddress } from '#kit';
import { whyNot } from '../calls/market.ts';

/** Who works here, as the market told when the page was opened. It is not asked again. */
export const here: CenterSession = { role: 'dev', actor: '', environmentId: '' };

/** What the page does for its views, once it has a frame. */
export const page = {
  /** Draws the frame and the open view again. */
  redraw() {},
  /** Reads what is open anew, and leaves everybody where they are. */
  reload() {},
};

const OPEN_TO: Record<Exclude<CenterSession['role'], 'admin'>, readonly string[]> = {
  reviewer: ['overview', 'reviews'],
  dev: ['my'],
};

/** Whether somebody with this role finds the view with that name. */
export const mayOpen = (view: string) => here.role === 'admin' || OPEN_TO[here.role].includes(view);

/** Why a write came to nothing, which names the status too: `创建失败（HTTP 409）：配额不足`. */
export function writeFault(what: string, reply: Reply<unknown>): string {
  return `${what}失败${reply.status ? `（HTTP ${reply.status}）` : ''}：${whyNot(reply)}`;
}

export interface Way {
  label: string;
  href: string;
}

/**
 * Where something can be dealt with. The market names the administrators' views: developers find the same of their own
 * apps in the workbench, and how they come by an environment. Null where somebody has no way there.
 */
export function wayTo({ label, href }: Way): Way | null {
  const { path, query } = readAddress(href);
  const [view = '', id = ''] = path;
  if (mayOpen(view)) return { label, href };
  if (here.role !== 'dev') return null;
  if (view === 'apps') return { label, href: `#/my/${encodeURIComponent(id)}${query.size ? `?${query}` : ''}` };
  if (view !== 'reviews') return { label: id ? label : '看怎么申请环境', href: '#/my/env' };
  const [reviewed = ''] = (query.get('open') ?? '').split('@');
  return { label, href: `#/my/${encodeURIComponent(reviewed)}?tab=review` };
}
