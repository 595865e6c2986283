import { failureText, type Reply } from '#kit';

/** What failed and why. Behind the gateway others are asked, so silence may mean that one of them was slow. */
export function replyFault(reply: Reply<unknown>, what = '读取失败'): string {
  return failureText(reply, what, reply.error === 'timeout' ? '等了很久也没有应答' : '没有应答');
}
