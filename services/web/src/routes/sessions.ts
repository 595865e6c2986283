import { cutUnits, Refusal, textOf, unescaped } from '#common';
import { type RouteContext, type RouteMatchContext, type RouteSpec, route } from '#server';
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
  route('GET', '/web/sessions', { caller: history }, ({ caller: store, query }) =>
    withHistory('history_read_failed', '读取会话列表失败', async () => {
      const sessions = await store.listSessions({ limit: Number(query.limit) });
      return { sessions: sessions.map(({ createdAt: _, ...session }) => session) };
    }),
  ),
  route('POST', '/web/sessions', { caller: history }, ({ caller: store, body }) => {
    const id = checkedSessionId(body?.id);
    const title = cutUnits(textOf(body?.title), 120);
    return withHistory('history_write_failed', '新建会话失败', async () => ({
      session: await store.createSession({ id, title }),
    }));
  }),
  route('GET', '/web/sessions/*id', { caller: session, when: isSession }, async ({ caller: { store, id } }) => {
    const answering = isAnswering(id); // first: an answer that ends meanwhile is looked for once more, never missed
    const found = await withHistory('history_read_failed', '读取会话失败', () => store.getSession(id));
    return found ? { ...found, ...(answering && { answering }) } : notThere();
  }),
  route('DELETE', '/web/sessions/*id', { caller: session, when: isSession }, async ({ caller: { store, id } }) => {
    const { deleted } = await withHistory('history_write_failed', '删除会话失败', () => store.deleteSession(id));
    return deleted ? { deleted: id } : notThere();
  }),
  route('POST', '/web/sessions/*id', { caller: session, when: isRename }, async ({ caller: { store, id }, body }) => {
    const title = cutUnits(textOf(body?.title).replace(/\s+/g, ' '), MOST_TITLE);
    if (!title) throw new Refusal('title_required', '会话名称不能为空');
    const renamed = await withHistory('history_write_failed', '重命名失败', () => store.renameSession(id, title));
    return renamed.ok ? { id: renamed.id, title: renamed.title } : notThere();
  }),
  route(
    '*',
    '/web/sessions/*id',
    { caller: session, when: (match) => isSession(match) || isRename(match), body: 'none' },
    ({ req }) => {
      throw new Refusal('method_not_allowed', `该路径不支持 ${req.method}`);
    },
  ),
];

const RENAME = /\/rename$/;

function isSession({ params }: RouteMatchContext): boolean {
  return /^[^/]+$/.test(params.id!);
}

function isRename({ params }: RouteMatchContext): boolean {
  return /^[^/]+\/rename$/.test(params.id!);
}

function history({ req }: RouteContext) {
  return requireHistory(`${req.method} ${req.url!.split('?')[0]}`);
}

/** The conversation that the address names, and the history where it may be. */
async function session({ req, params }: RouteContext) {
  const id = unescaped(params.id!.replace(RENAME, ''));
  if (!isValidSessionId(id)) throw new Refusal('bad_session_id', '会话 id 不合法');
  return { id, store: await requireHistory(`${req.method} /web/sessions/:id`) };
}

function notThere(): never {
  throw new Refusal('session_not_found', '这个会话不存在（可能已被删除）');
}
