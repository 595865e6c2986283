import { asRecord, installRoot, textOf } from '#common';
import type { AccountRef } from '#contracts/accounts';
import { type MarketFailure, uninstallPlugin } from '#runtime';
import type { RouteContext, RouteSpec } from '#server';
import { currentAccount } from '../accounts/current.ts';
import { type Answer, answerRoute, refuse, success } from '../plane/answer.ts';
import {
  browseMarket,
  type CatalogueFailure,
  installedPlugins,
  installFromFile,
  installFromMarket,
  updateFromMarket,
} from '../settings/plugin-market.ts';

export const routes = [
  answerRoute('GET', '/plugin-market/index', browse),
  answerRoute('GET', '/plugin-market/installed', async () => success({ items: await installedPlugins() })),
  adminRoute('POST', '/plugin-market/install', async ({ body }, account) =>
    answerResult(await installFromMarket(account, textOf(body?.id), textOf(body?.version))),
  ),
  adminRoute('POST', '/plugin-market/install-file', installFile),
  adminRoute('POST', '/plugin-market/update/:id', update),
  adminRoute('DELETE', '/plugin-market/installed/:id', ({ params }, account) =>
    answerResult(uninstallPlugin({ root: installRoot(), id: params.id!, actor: account.id })),
  ),
];

type AdminHandler = (ctx: RouteContext, account: AccountRef) => Answer | Promise<Answer>;

function adminRoute(method: string, path: string, answer: AdminHandler): RouteSpec {
  return answerRoute(method, path, (ctx) => {
    const account = currentAccount(ctx.req);
    if (account?.role === 'admin') return answer(ctx, account);
    return refuse(403, 'admin_required', { detail: '安装 / 更新 / 卸载插件需要管理员' });
  });
}

async function browse(): Promise<Answer> {
  const found = await browseMarket();
  if (found.ok) return success(found.view);
  return { status: 502, body: { code: 4402, message: found.error, detail: found.detail } };
}

function installFile({ body }: RouteContext, account: AccountRef): Answer {
  const given = asRecord(body);
  const signature = textOf(given.sigBase64) || textOf(given.signature);
  return answerResult(installFromFile(account, { data: textOf(given.dataBase64), signature, id: textOf(given.id) }));
}

async function update({ params }: RouteContext, account: AccountRef): Promise<Answer> {
  const updated = await updateFromMarket(account, params.id!);
  const isLatest = !updated.ok && updated.error === 'already_latest';
  return isLatest ? refuse(409, updated.error, { data: updated.data }) : answerResult(updated);
}

/** Every other fault lies in what was sent or in the package. */
const STATUS: Record<string, number> = {
  plugin_not_found: 404,
  market_unavailable: 502,
  builtin_protected: 403,
  install_failed: 500,
  uninstall_failed: 500,
};

function answerResult(result: { ok: true } | MarketFailure | CatalogueFailure): Answer {
  if (result.ok) {
    const { ok: _, ...data } = result;
    return success(data);
  }
  const { error, detail } = result;
  const status = 'catalogue' in result ? 502 : (STATUS[error] ?? 400);
  return { status, body: { code: 4400, message: error, detail } };
}
