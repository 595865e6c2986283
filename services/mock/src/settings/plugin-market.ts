/*
 * Lists, installs and updates plugins from the market catalogue or from a package handed in. An
 * install from the catalogue finds an entry, checks both its addresses, downloads package and
 * signature, and gives them to `installPlugin`; an offline package joins at that last step. New
 * installs are then switched on, updates aren't. The runtime reports failures as results, and
 * `done` and `refuse` turn them into a thrown `Refusal`, so the code after them deals with success
 * alone.
 */
import { installRoot, Refusal, textOf, transportCode } from '#common';
import type { AccountRef } from '#contracts/accounts';
import type { CatalogueEntry, InstalledPlugin, PluginMarketView } from '#contracts/plugins';
import {
  availableList,
  catalogueEntries,
  compareVersions,
  downloadBytes,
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

/**
 * The successful variant of a result without its `ok`, which says nothing more once failures are
 * thrown.
 */
type Done<Result extends { ok: boolean }> = Omit<Extract<Result, { ok: true }>, 'ok'>;

/** What was done, or the refusal that its failure is. */
export function done<Result extends { ok: true } | MarketFailure>(result: Result): Done<Result> {
  if (!result.ok) refuse(result.error, result.detail);
  const { ok: _, ...data } = result;
  return data as Done<Result>;
}

/**
 * The return type `never` lets the compiler treat a call as the end of its branch, so values
 * checked or assigned before it are narrowed afterwards.
 */
function refuse(reason: string, detail = ''): never {
  throw new Refusal(reason, undefined, { detail });
}

/** The settings page waits for six seconds; until then it can have the last catalogue that was fetched. */
const BROWSE_MS = 4000;

/**
 * Installed and available plugins are worked out against one and the same catalogue; `cached` and
 * `fetchedAt` tell the page how old it is.
 */
export async function browseMarket(): Promise<PluginMarketView> {
  const root = installRoot();
  const { index, cached, fetchedAt } = await catalogue(BROWSE_MS);
  const installed = installedList({ root, index });
  return {
    updatedAt: textOf(index.updatedAt),
    plugins: catalogueEntries(index),
    installed: Object.fromEntries(installed.map(({ id, version }) => [id, version])),
    available: availableList({ installed, index }),
    cached,
    fetchedAt,
    source: marketConfig().base,
  };
}

/** Without the catalogue nothing is even looked for, whatever is wrong with it. */
async function catalogue(timeoutMs?: number) {
  const found = await fetchIndex({ root: installRoot(), timeoutMs });
  if (found.ok) return found;
  throw new Refusal('market_unavailable', found.error, { detail: found.detail });
}

/** The installed plugins, with what the catalogue has newer when it can be had. */
export async function installedPlugins(): Promise<InstalledPlugin[]> {
  const root = installRoot();
  // A failed fetch isn't a refusal here: the installed plugins are still listed, only without news
  // of newer versions.
  const found = await fetchIndex({ root, timeoutMs: BROWSE_MS });
  return installedList({ root, index: found.ok ? found.index : undefined });
}

/** Installs a plugin of the catalogue, the newest version unless one is named, and switches it on. */
export async function installFromMarket(account: AccountRef, id: string, version: string): Promise<Done<Installed>> {
  if (!isPluginId(id)) refuse('bad_plugin_id');
  return switchedOn(account, await installEntry(account, await findEntry(id, version)));
}

/** Installs a package that an administrator brought along. */
export function installFromFile(
  account: AccountRef,
  { data, signature, id }: { data: string; signature: string; id: string },
): Done<Installed> {
  // Both parts are required before anything is decoded, and each has its own reason, so the user
  // learns which one is absent.
  if (!data) refuse('empty_package');
  if (!signature) refuse('signature_required', '离线安装必须带上 .sig');
  let buf: Uint8Array;
  try {
    // Throws on text that isn't base64, which is reported as a bad package.
    buf = Uint8Array.fromBase64(data);
  } catch {
    refuse('bad_zip', 'base64 解析失败');
  }
  const request = { root: installRoot(), buf, sigB64: signature, expectedId: id, actor: account.id };
  return switchedOn(account, done(installPlugin({ ...request, source: 'file' })));
}

/**
 * `previous` is the version recorded before the update, and is empty if the record had none.
 */
export interface Updated {
  id: string;
  version: string;
  previous: string;
  updated: true;
}

/** Brings an installed plugin to the newest version of the catalogue. */
export async function updateFromMarket(account: AccountRef, id: string): Promise<Updated> {
  if (!isPluginId(id)) refuse('bad_plugin_id');
  // No install record means that the plugin came with the client, and such a plugin isn't updated
  // from here. An empty version is a record all the same and passes.
  const current = installRecord(installRoot(), id)?.version;
  if (current === undefined) refuse('builtin_protected', '内置插件随客户端升级，不支持市场更新');
  const entry = await findEntry(id);
  const latest = entry.version;
  // Only a strictly newer version goes on; an equal or older one is refused with both versions
  // named. Without a recorded version there is nothing to compare, so the update proceeds.
  if (current && compareVersions(latest, current) !== 1) {
    throw new Refusal('already_latest', undefined, { data: { current, latest } });
  }
  // The enabled choice isn't touched here, so a plugin that was switched off isn't switched on by
  // its update.
  const { version } = await installEntry(account, entry);
  return { id, version, previous: current, updated: true };
}

/**
 * Finds the entry of one plugin: the named version exactly, or else the newest. The detail of the
 * refusal tells a missing version from an unknown plugin, for which it stays empty.
 */
async function findEntry(id: string, version = ''): Promise<CatalogueEntry> {
  const { index } = await catalogue();
  const entries = catalogueEntries(index).filter((entry) => entry.id === id);
  const [first, ...others] = version ? entries.filter((entry) => entry.version === version) : entries;
  if (!first) refuse('plugin_not_found', version && entries.length ? `版本 ${version} 不在目录里` : '');
  // The catalogue's order doesn't matter, as every entry is compared with the best so far; of
  // equal versions the earlier one stays.
  return others.reduce((best, one) => (compareVersions(one.version, best.version) === 1 ? one : best), first);
}

const DOWNLOAD_MS = 30_000;

/**
 * Checks both addresses before the first download, so a bad signature address costs no traffic.
 */
async function installEntry(account: AccountRef, entry: CatalogueEntry): Promise<Done<Installed>> {
  const { hosts } = marketConfig();
  const packageUrl = urlAllowed(entry.url, { hosts });
  if (!packageUrl.ok) refuse('bad_url', packageUrl.error);
  // An entry without its own signature address has the signature next to the package, under the
  // same address with `.sig` added.
  const signatureUrl = urlAllowed(entry.sigUrl || `${entry.url}.sig`, { hosts });
  if (!signatureUrl.ok) refuse('bad_url', signatureUrl.error);
  let files: Buffer[];
  try {
    const urls = [packageUrl.url, signatureUrl.url];
    // Both files load at the same time, and one failure fails the pair. The allowed hosts go along
    // to the download as well.
    files = await Promise.all(urls.map((url) => downloadBytes(url, { timeoutMs: DOWNLOAD_MS, hosts })));
  } catch (error) {
    refuse('market_unavailable', `下载失败：${transportCode(error)}`);
  }
  const [buf, signature] = files as [Buffer, Buffer];
  // The id and checksum come from the catalogue entry and not from the package, so the installer
  // can hold the download against what was asked for.
  const installed = installPlugin({
    root: installRoot(),
    buf,
    sigB64: signature.toString().trim(),
    expectedId: entry.id,
    expectedSha256: textOf(entry.sha256),
    actor: account.id,
    source: 'market',
  });
  return done(installed);
}

/** A plugin that can't be switched on stays installed; a person can do it by hand. */
function switchedOn(account: AccountRef, installed: Done<Installed>): Done<Installed> {
  const change = { root: installRoot(), id: installed.id, enabled: true, actor: account.id };
  // Two writes, one for the account and one for everybody, since an account's own choice comes
  // before the shared one. Their results aren't looked at, so a failure reported there doesn't
  // undo the install.
  writeEnabled({ ...change, accountId: account.id });
  writeEnabled({ ...change, scope: 'global' });
  return installed;
}
