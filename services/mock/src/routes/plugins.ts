import { asRecord, installRoot, textOf } from '#common';
import { DEFAULT_MODE, pluginDetail, writeEnabled } from '#runtime';
import type { RouteContext } from '#server';
import { currentAccount } from '../accounts/current.ts';
import { type Answer, answerRoute, refuse, success } from '../plane/answer.ts';
import { pluginLibrary, replyModes } from '../settings/plugin-library.ts';

export const routes = [
  answerRoute('GET', '/plugins', ({ req }) => success(pluginLibrary(currentAccount(req)?.id))),
  answerRoute('GET', '/plugins/:id', showPlugin),
  answerRoute('PUT', '/plugins/:id', switchPlugin),
  answerRoute('GET', '/chat/modes', () => success({ default: DEFAULT_MODE, modes: replyModes() })),
];

function showPlugin({ req, params }: RouteContext): Answer {
  const plugin = pluginDetail({ root: installRoot(), id: params.id!, accountId: currentAccount(req)?.id });
  return plugin ? success({ plugin }) : refuse(404, 'plugin_not_found');
}

function switchPlugin({ req, body, query, params }: RouteContext): Answer {
  const { enabled, actor } = asRecord(body);
  if (typeof enabled !== 'boolean') return refuse(400, 'bad_body', { detail: 'enabled 必须是布尔值' });
  const account = currentAccount(req);
  // Without any sign-in there is one user of this machine, and the global set is theirs.
  if (query.scope === 'global' && account && account.role !== 'admin') {
    return refuse(403, 'admin_required', { detail: '改全局默认需要管理员' });
  }
  const written = writeEnabled({
    root: installRoot(),
    id: params.id!,
    enabled,
    // What a caller says of itself counts only where nobody is signed in.
    actor: account?.id || textOf(actor) || 'local',
    accountId: account?.id,
    scope: query.scope,
  });
  if (!written.ok) {
    const status = written.error === 'plugin_not_found' ? 404 : 400;
    return { status, body: { code: 4400, message: written.error, data: { enabled: null } } };
  }
  const { items, source } = pluginLibrary(account?.id);
  const plugin = items.find(({ id }) => id === params.id) ?? null;
  return success({ plugin, enabled, audit: written.audit, source, scope: written.scope });
}
