import { type Reply, toast } from '#kit';
import { whyNot } from '../calls/market.ts';

const READING_MS = 8000;

/**
 * Says in passing how a change at the market went. Gives true, whatever came of it: what stands on the page may be out of
 * date, as when somebody else was faster.
 */
export function tellOutcome(reply: Reply<unknown>, done: string, failed: string): true {
  if (reply.ok) toast(done, 'ok');
  else toast(`${failed}：${whyNot(reply)}`, 'bad', READING_MS);
  return true;
}
