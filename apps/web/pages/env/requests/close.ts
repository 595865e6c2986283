/*
 * Takes back or abandons a request after the user has confirmed it. Both exported actions run
 * through `close`, which differs only by its entry in `TEXTS`; that key is also what is sent to
 * the service. While a call runs, its id is in `underWay`, from which the rows learn through
 * `isClosing` that they are busy.
 */
import type { EnvRequest } from '#contracts/market-environments';
import { confirm } from '#kit';
import { closeEnvRequest } from '../../data/apps/environments.ts';
import { requireAccount } from '../account.ts';
import { httpError, noticeSignedOut } from '../faults.ts';
import { load } from '../load.ts';
import { toast } from '../say.ts';
import { redraw, state } from '../state.ts';

const TEXTS = {
  cancel: {
    readonly: '当前账号只读，不能撤回申请',
    title: '撤回申请',
    text: (name: string) =>
      `撤回「${name}」的算力申请？撤回后这张单仍在「申请记录」里，可以修改后重提，也可以废弃关单。`,
    action: '撤回',
    done: '已撤回',
  },
  abandon: {
    readonly: '当前账号只读，不能废弃申请',
    title: '废弃申请',
    text: (name: string) =>
      `废弃「${name}」这张申请单？废弃后为终态，不能再修改重提；需要算力时只能新建申请（旧单会留在记录里备查）。`,
    action: '废弃',
    done: '已废弃',
  },
};

/**
 * Ids of requests whose call is running; it blocks a second call for the same request, while
 * others can go on.
 */
const underWay = new Set<string>();

export const isClosing = ({ id }: EnvRequest) => underWay.has(id);

/** Takes a request back while nobody has decided yet. */
export function cancelRequest(request: EnvRequest): Promise<void> {
  return close(request, 'cancel');
}

/** Ends a request for good that was sent back or taken back. */
export function abandonRequest(request: EnvRequest): Promise<void> {
  return close(request, 'abandon');
}

async function close(request: EnvRequest, how: keyof typeof TEXTS): Promise<void> {
  const { id, name } = request;
  const { readonly, title, text, action, done } = TEXTS[how];
  if (isClosing(request) || !(await requireAccount())) return;
  if (!state.canWrite) return toast(readonly, 'bad');
  const yes = await confirm({ title, text: text(name), action, danger: true, ready: true });
  // Tested again, because the same request may have been closed elsewhere on the page while the
  // question stood open.
  if (!yes || isClosing(request)) return;
  underWay.add(id);
  // `underWay` isn't watched by anything, so each change to it needs its own redraw.
  redraw();
  const reply = await closeEnvRequest(id, how);
  underWay.delete(id);
  redraw();
  noticeSignedOut(reply);
  if (reply.ok) toast(`${done}：${name}`, 'ok');
  else toast(`${action}失败：${httpError(reply)}`, 'bad');
  // Reloads after a failure too, since the refusal may mean that the request has changed
  // meanwhile.
  await load({ silent: true });
}
