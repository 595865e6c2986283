/*
 * Serves the kept conversations and a summary of their store. For each route a `caller` function
 * first obtains the history, and for a single conversation also checks the id; the handler
 * receives the result as `caller`. Store calls run inside `withHistory`, which is given the
 * refusal for that operation. An id that the store doesn't know ends in `session_not_found`.
 */
import { cutUnits, Refusal, textOf, unescaped } from '#common';
import * as calls from '#contracts/web-chat';
import { type RouteContext, type RouteMatchContext, type RouteSpec, route, serve } from '#server';
import { requireHistory, withHistory } from '../chat/history.ts';
import { checkedSessionId, isAnswering } from '../chat/turn.ts';
import { isValidSessionId, webDataDir } from '../history-store.ts';

const MOST_TITLE = 60;

/** The conversations that the service keeps. */
export const sessionRoutes: RouteSpec[] = [
  route('GET', '/web/history/info', { caller: history }, ({ caller: store }) =>
    withHistory('history_read_failed', '读取历史库信息失败', async () => ({
      ...(await store.info()),
      dir: webDataDir(),
    })),
  ),
  serve(calls.listWebChats, { caller: history }, ({ caller: store, query }) =>
    withHistory('history_read_failed', '读取会话列表失败', async () => {
      const sessions = await store.listSessions({ limit: Number(query.limit) });
      return { sessions: sessions.map(({ createdAt: _, ...session }) => session) };
    }),
  ),
  serve(calls.beginWebChat, { caller: history }, ({ caller: store, body }) => {
    const id = checkedSessionId(body?.id);
    const title = cutUnits(textOf(body?.title), 120);
    return withHistory('history_write_failed', '新建会话失败', async () => ({
      session: await store.createSession({ id, title }),
    }));
  }),
  serve(calls.readWebChat, { caller: session }, async ({ caller: { store, id } }) => {
    // The flag is read before the store, so the order of these two lines matters.
    const answering = isAnswering(id); // first: an answer that ends meanwhile is looked for once more, never missed
    const found = await withHistory('history_read_failed', '读取会话失败', () => store.getSession(id));
    if (!found) return notThere();
    return { ...found, answering: answering || undefined } satisfies calls.WebChatConversation;
  }),
  serve(calls.deleteWebChat, { caller: session }, async ({ caller: { store, id } }) => {
    const { deleted } = await withHistory('history_write_failed', '删除会话失败', () => store.deleteSession(id));
    return deleted ? { deleted: id } : notThere();
  }),
  serve(calls.renameWebChat, { caller: session }, async ({ caller: { store, id }, body }) => {
    // Runs of whitespace, line breaks included, shrink to one space before the cut, so that they
    // don't use up the 60 units.
    const title = cutUnits(textOf(body?.title).replace(/\s+/g, ' '), MOST_TITLE);
    if (!title) throw new Refusal('title_required', '会话名称不能为空');
    const renamed = await withHistory('history_write_failed', '重命名失败', () => store.renameSession(id, title));
    return renamed.ok ? { id: renamed.id, title: renamed.title } : notThere();
  }),
  // What is left has another method, or a name that no address can have.
  route('*', '/web/sessions/*rest', { caller: namedIn, when: isSession, body: 'none' }, ({ req }) => {
    throw new Refusal('method_not_allowed', `该路径不支持 ${req.method}`);
  }),
];

/**
 * `abc` and `abc/rename` match with `abc` as the first group; `abc/def` doesn't, and `isSession`
 * turns it down.
 */
const SESSION = /^([^/]+)(\/rename)?$/;

function isSession({ params }: RouteMatchContext): boolean {
  return SESSION.test(params.rest!);
}

/**
 * Runs the same checks as the routes above, so a malformed id is refused as `bad_session_id` and
 * only a valid one gets as far as the 405. `isSession` has matched the pattern before, hence the
 * assertions.
 */
function namedIn({ req, params }: RouteContext) {
  return session({ req, params: { id: unescaped(SESSION.exec(params.rest!)![1]!) ?? '' } });
}

function history({ req }: RouteContext) {
  return requireHistory(`${req.method} ${req.url!.split('?')[0]}`);
}

/** The conversation that the address names, and the history where it may be. */
async function session({ req, params: { id } }: Pick<RouteContext, 'req' | 'params'>) {
  // Checked before the history is asked for, so a bad id gets the same answer whether or not there
  // is a history.
  if (!isValidSessionId(id)) throw new Refusal('bad_session_id', '会话 id 不合法');
  return { id, store: await requireHistory(`${req.method} /web/sessions/:id`) };
}

/**
 * The return type `never` lets handlers return this call without widening the type of their reply.
 */
function notThere(): never {
  throw new Refusal('session_not_found', '这个会话不存在（可能已被删除）');
}
