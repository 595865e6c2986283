import { asRecord, installRoot, Refusal, textOf } from '#common';
import type { AccountRef } from '#contracts/accounts';
import * as calls from '#contracts/plugins';
import { uninstallPlugin } from '#runtime';
import { type Envelope, type RouteContext, route, routeGroup, serve } from '#server';
import { currentAccount } from '../accounts/current.ts';
import { marketUser } from '../accounts/market-session.ts';
import { featureForm } from '../http.ts';
import {
  browseMarket,
  done,
  installedPlugins,
  installFromFile,
  installFromMarket,
  updateFromMarket,
} from '../settings/plugin-market.ts';

/** A package may unpack to 50 MiB, and it comes as text. */
const PACKAGE_LIMIT = 72 << 20;

const CODES: Record<string, number> = { admin_required: 4403, already_latest: 4409 };

/** What is wrong with a package, its signature or the market has one code; the message tells which it is. */
function marketForm(code: number): Envelope {
  const refusal: Envelope['refusal'] = ({ reason, message, detail }) => ({
    code: CODES[reason] ?? code,
    message,
    ...asRecord(detail),
  });
  return { ...featureForm, refusal };
}

const admin = { caller: administrator };

export const routes = routeGroup({ envelope: marketForm(4400) }, [
  serve(calls.pluginCatalogue, { envelope: marketForm(4402) }, () => browseMarket()),
  serve(calls.installedPlugins, {}, async () => ({ items: await installedPlugins() })),
  serve(calls.installPlugin, admin, ({ caller, body }) =>
    installFromMarket(caller, textOf(body?.id), textOf(body?.version)),
  ),
  route('POST', '/plugin-market/install-file', { ...admin, limit: PACKAGE_LIMIT }, ({ caller, body }) =>
    installFromFile(caller, packageIn(body)),
  ),
  serve(calls.updatePlugin, admin, ({ caller, params }) => updateFromMarket(caller, params.id)),
  serve(calls.uninstallPlugin, admin, ({ caller, params }) =>
    done(uninstallPlugin({ root: installRoot(), id: params.id, actor: caller.id })),
  ),
]);

/**
 * An account of the market counts here as well as one of this machine, also when it has the right to manage the market
 * without being an administrator of everything.
 */
function administrator({ req }: RouteContext): AccountRef {
  const account = currentAccount(req);
  const manages = account?.source === 'market' && account.role !== 'ops' && marketUser()?.services?.market === 'admin';
  if (account && (account.role === 'admin' || manages)) return account;
  throw new Refusal('admin_required', undefined, { detail: '安装 / 更新 / 卸载插件需要管理员' });
}

function packageIn(body: unknown) {
  const { dataBase64, sigBase64, signature, id } = asRecord(body);
  return { data: textOf(dataBase64), signature: textOf(sigBase64) || textOf(signature), id: textOf(id) };
}
