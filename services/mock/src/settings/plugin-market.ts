import { installRoot, textOf, transportCode } from '#common';
import type { AccountRef } from '#contracts/accounts';
import type { CatalogueEntry, InstalledPlugin, PluginMarketView } from '#contracts/settings';
import {
  availableList,
  catalogueEntries,
  compareVersions,
  downloadBytes,
  failure,
  fetchIndex,
  type Installed,
  installedList,
  installPlugin,
  installRecord,
  isPluginId,
  type MarketFailure,
  marketConfig,
  urlAllowed,
  writeEnabled,
} from '#runtime';

/** `catalogue`: the catalogue itself could not be had, so nothing was even looked for. */
export type CatalogueFailure = MarketFailure & { catalogue?: true };

export async function browseMarket(): Promise<{ ok: true; view: PluginMarketView } | CatalogueFailure> {
  const root = installRoot();
  const found = await fetchIndex({ root });
  if (!found.ok) return { ...found, catalogue: true };
  const { index, cached, fetchedAt } = found;
  const installed = installedList({ root, index });
  const view = {
    updatedAt: textOf(index.updatedAt),
    plugins: catalogueEntries(index),
    installed: Object.fromEntries(installed.map(({ id, version }) => [id, version])),
    available: availableList({ installed, index }),
    cached,
    fetchedAt,
    source: marketConfig().base,
  };
  return { ok: true, view };
}

/** The installed plugins, with what the catalogue has newer when it can be had. */
export async function installedPlugins(): Promise<InstalledPlugin[]> {
  const root = installRoot();
  const found = await fetchIndex({ root });
  return installedList({ root, index: found.ok ? found.index : undefined });
}

/** Installs a plugin of the catalogue, the newest version unless one is named, and switches it on. */
export async function installFromMarket(
  account: AccountRef,
  id: string,
  version: string,
): Promise<Installed | CatalogueFailure> {
  if (!isPluginId(id)) return failure('bad_plugin_id');
  const entry = await findEntry(id, version);
  if (!entry.ok) return entry;
  return switchedOn(account, await installEntry(account, entry.entry));
}

/** Installs a package that an administrator brought along. */
export function installFromFile(
  account: AccountRef,
  { data, signature, id }: { data: string; signature: string; id: string },
): Installed {
  if (!data) return failure('empty_package');
  if (!signature) return failure('signature_required', '离线安装必须带上 .sig');
  let buf: Uint8Array;
  try {
    buf = Uint8Array.fromBase64(data);
  } catch {
    return failure('bad_zip', 'base64 解析失败');
  }
  const request = { root: installRoot(), buf, sigB64: signature, expectedId: id, actor: account.id };
  return switchedOn(account, installPlugin({ ...request, source: 'file' }));
}

export type Updated =
  | { ok: true; id: string; version: string; previous: string; updated: true }
  | (CatalogueFailure & { data?: { current: string; latest: string } });

/** Brings an installed plugin to the newest version of the catalogue. */
export async function updateFromMarket(account: AccountRef, id: string): Promise<Updated> {
  if (!isPluginId(id)) return failure('bad_plugin_id');
  const current = installRecord(installRoot(), id)?.version;
  if (current === undefined) return failure('builtin_protected', '内置插件随客户端升级，不支持市场更新');
  const found = await findEntry(id);
  if (!found.ok) return found;
  const latest = found.entry.version;
  if (current && compareVersions(latest, current) !== 1) {
    return { ...failure('already_latest'), data: { current, latest } };
  }
  const installed = await installEntry(account, found.entry);
  return installed.ok ? { ok: true, id, version: installed.version, previous: current, updated: true } : installed;
}

async function findEntry(id: string, version = ''): Promise<{ ok: true; entry: CatalogueEntry } | CatalogueFailure> {
  const found = await fetchIndex({ root: installRoot() });
  if (!found.ok) return { ...found, catalogue: true };
  const entries = catalogueEntries(found.index).filter((entry) => entry.id === id);
  const [first, ...others] = version ? entries.filter((entry) => entry.version === version) : entries;
  if (!first) return failure('plugin_not_found', version && entries.length ? `版本 ${version} 不在目录里` : '');
  const newest = others.reduce((best, one) => (compareVersions(one.version, best.version) === 1 ? one : best), first);
  return { ok: true, entry: newest };
}

const DOWNLOAD_MS = 30_000;

async function installEntry(account: AccountRef, entry: CatalogueEntry): Promise<Installed> {
  const { hosts } = marketConfig();
  const packageUrl = urlAllowed(entry.url, { hosts });
  if (!packageUrl.ok) return failure('bad_url', packageUrl.error);
  const signatureUrl = urlAllowed(entry.sigUrl || `${entry.url}.sig`, { hosts });
  if (!signatureUrl.ok) return failure('bad_url', signatureUrl.error);
  let files: Buffer[];
  try {
    const urls = [packageUrl.url, signatureUrl.url];
    files = await Promise.all(urls.map((url) => downloadBytes(url, { timeoutMs: DOWNLOAD_MS, hosts })));
  } catch (error) {
    return failure('market_unavailable', `下载失败：${transportCode(error)}`);
  }
  const [buf, signature] = files as [Buffer, Buffer];
  return installPlugin({
    root: installRoot(),
    buf,
    sigB64: signature.toString().trim(),
    expectedId: entry.id,
    expectedSha256: textOf(entry.sha256),
    actor: account.id,
    source: 'market',
  });
}

/** A plugin that can't be switched on stays installed; a person can do it by hand. */
function switchedOn(account: AccountRef, installed: Installed): Installed {
  if (installed.ok) {
    const change = { root: installRoot(), id: installed.id, enabled: true, actor: account.id };
    writeEnabled({ ...change, accountId: account.id });
    writeEnabled({ ...change, scope: 'global' });
  }
  return installed;
}
