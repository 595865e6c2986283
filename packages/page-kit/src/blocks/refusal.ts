import { failureText, type Reply } from '../request.ts';

/** What the blocks say of a failed reply where the page has no words of its own. */
export function refusalText(reply: Reply<unknown>, what = '操作失败'): string {
  return reply.error === 'aborted' ? '已取消' : failureText(reply, what, '服务没有应答，请稍后再试');
}
