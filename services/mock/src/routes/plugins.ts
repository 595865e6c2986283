import { asRecord, installRoot, Refusal, textOf } from '#common';
import type { Unchecked } from '#contracts/call';
import * as calls from '#contracts/plugins';
import { DEFAULT_MODE, pluginDetail, writeEnabled } from '#runtime';
import { type RouteContext, route, routeGroup, serve } from '#server';
import { currentAccount } from '../accounts/current.ts';
import { featureForm } from '../http.ts';
import { pluginLibrary, replyModes } from '../settings/plugin-library.ts';

export const routes = routeGroup({ envelope: featureForm }, [
  serve(calls.pluginLibrary, {}, ({ req }) => pluginLibrary(currentAccount(req)?.id)),
  route('GET', '/plugins/:id', {}, showPlugin),
  serve(calls.switchPlugin, {}, switchPlugin),
  serve(calls.replyModes, {}, () => ({ default: DEFAULT_MODE, modes: replyModes() })),
]);

function showPlugin({ req, params }: RouteContext) {
  const plugin = pluginDetail({ root: installRoot(), id: params.id!, accountId: currentAccount(req)?.id });
  if (!plugin) throw new Refusal('plugin_not_found');
  return { plugin };
}

function switchPlugin({ req, body, query, params }: RouteContext) {
  const { enabled, actor }: Unchecked<calls.PluginSwitch> = asRecord(body);
  if (typeof enabled !== 'boolean') throw new Refusal('bad_body', undefined, { detail: 'enabled 必须是布尔值' });
  const account = currentAccount(req);
  // Without any sign-in there is one user of this machine, and the global set is theirs.
  if (query.scope === 'global' && account && account.role !== 'admin') {
    throw new Refusal('admin_required', undefined, { detail: '改全局默认需要管理员' });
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
  // Whatever kept the switch from moving has one code; the message tells which it was.
  if (!written.ok) throw new Refusal(written.error, undefined, { code: 4400, data: { enabled: null } });
  const { items, source } = pluginLibrary(account?.id);
  const plugin = items.find(({ id }) => id === params.id) ?? null;
  return { plugin, enabled, audit: written.audit, source, scope: written.scope };
}
