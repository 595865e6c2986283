/*
 * Shapes review rows, developers and applications into to-do entries with a title, a moment and a
 * link. The review entry makes its own link, while the other two get theirs from the caller.
 */
import type { AdminTodo, ReviewQueueRow } from '#contracts/market-admin';
import type { DevApply, PublicDev } from '#contracts/market-people';

// What waits for an administrator. Each page says where its own entries lead.

type Todo<Kind extends AdminTodo['kind'], Named extends keyof AdminTodo> = { kind: Kind } & Required<
  Pick<AdminTodo, 'title' | 'at' | 'href' | Named>
>;

export function reviewTodo(row: ReviewQueueRow): Todo<'review', 'appId' | 'version' | 'ageHours'> {
  const { appId, name, version, submittedAt, ageHours } = row;
  // Encoded one by one, so that the @ between them is the only bare one: 'a@b' becomes 'a%40b'.
  const href = `#/reviews?open=${encodeURIComponent(appId)}@${encodeURIComponent(version)}`;
  return { kind: 'review', appId, version, title: `${name || appId} ${version} 待审`, at: submittedAt, ageHours, href };
}

export function devTodo({ id, name, email, createdAt }: PublicDev, href: string): Todo<'dev_pending', 'id'> {
  return { kind: 'dev_pending', id, title: `开发者 ${name || email} 待批准`, at: createdAt, href };
}

export function applyTodo({ id, email, wantApps, createdAt }: DevApply, href: string): Todo<'dev_apply', 'id'> {
  return { kind: 'dev_apply', id, title: `${email} 申请 ${wantApps} 个应用额度`, at: createdAt, href };
}

/**
 * Asks for nothing but a status, so one test serves developers, users and applications.
 */
export const isPending = ({ status }: { status: string }) => status === 'pending';
