/*
 * Builds and keeps the table of connectors that can be called, and lists it together with the
 * built-in ones that can't. The table is filled at the first use, with built-in drivers before
 * packages, so an id that both claim stays with the built-in one. Built-in modules must have been
 * loaded by then, as nothing here waits for them. A connector that fails to start is logged and
 * left out, and the others go on.
 */
import path from 'node:path';
import { asRecord, describeError, installPath, numberOf, textOf } from '#common';
import { listLconn, loadLconn } from '#connector-sdk';
import type { ConnectorListRow } from '#contracts/connector-health';
import type { ConnectorDriver } from '#contracts/connectors';
import { BUILTINS, type Builtin, startBuiltin } from './builtin.ts';
import { readConfigFile } from './config.ts';

/** A connector that can be called. */
export interface DriverEntry {
  id: string;
  name: string;
  version: string;
  capabilities: string[];
  driver: ConnectorDriver;
  /** Of a connector that came as a package and runs in a process of its own. */
  lconn?: { sha256: string; file: string; dir: string };
}

/**
 * Null until the first use and again after a reset; an empty map is a finished table and isn't
 * built again.
 */
let table: Map<string, DriverEntry> | null = null;

export function getDriver(connectorId: string): DriverEntry | null {
  return buildDrivers().get(connectorId) ?? null;
}

/** Those that can be called, then the built-in ones that can't, with the reason. */
export function listDrivers(): ConnectorListRow[] {
  const drivers = buildDrivers();
  return [...[...drivers.values()].map(rowOf), ...BUILTINS.filter(({ id }) => !drivers.has(id)).map(placeholder)];
}

/** Made at the first use and kept: a changed configuration holds after `resetDrivers` or the next start. */
export function buildDrivers(): Map<string, DriverEntry> {
  if (table) return table;
  table = new Map();
  const config = readConfigFile();
  for (const builtin of BUILTINS) addBuiltin(table, builtin, config);
  // The environment wins over the file, and a relative folder counts from the working directory.
  const named = process.env.CONNECTORS_DIR || textOf(config.lconnDir);
  const folder = named ? path.resolve(named) : installPath('connectors', 'packages');
  const packages = listLconn(folder);
  if (packages.length && !process.env.CONNECTORS_TRUST_PUB) {
    warn('没有设置 CONNECTORS_TRUST_PUB：连接器包不验签名，谁能写这个目录谁就能运行代码');
  }
  for (const file of packages) addPackage(table, file);
  return table;
}

export function resetDrivers(): void {
  table = null;
}

function addBuiltin(drivers: Map<string, DriverEntry>, builtin: Builtin, config: Record<string, unknown>): void {
  const { id, lacking } = builtin;
  const settings = builtin.settings(config);
  // Switched off or without an address, which is no fault: nothing is logged, and the list gives
  // the reason.
  if (!settings) return;
  if (!settings.token) {
    warn(`${id} 已配置 base 但${lacking}，按未启用处理`);
    return;
  }
  try {
    const { manifest, driver } = startBuiltin(builtin, settings);
    const { name, version, capabilities } = manifest;
    drivers.set(id, {
      id,
      name: textOf(name) || id,
      version: textOf(version),
      capabilities: idsOf(capabilities),
      driver,
    });
  } catch (error) {
    // The error may quote the settings, so the token is blotted out. It can't be empty here,
    // thanks to the check above; replacing an empty text would put the mark between all
    // characters.
    warn(`${id} 初始化失败：${describeError(error).replaceAll(settings.token, '…')}`);
  }
}

function addPackage(drivers: Map<string, DriverEntry>, file: string): void {
  const { env } = process;
  try {
    const { id, name, version, manifest, driver, sha256, dir } = loadLconn({
      file,
      cacheRoot: installPath('var', 'connectors-cache'),
      config: { base: env.DUV_ENGINE_BASE || '', prefix: env.DUV_ENGINE_PREFIX || '/engine' },
      timeoutMs: numberOf(env.CONNECTOR_TIMEOUT_MS) || 8000,
      envKeys: ['DUV_ENGINE_TOKEN', 'CONNECTOR_TOKEN'],
      trustKey: env.CONNECTORS_TRUST_PUB,
    });
    // The id is known only once the package is loaded, so the clash can't be found earlier.
    if (drivers.has(id)) {
      warn(`${id} 已由内置驱动提供，忽略 .lconn：${file}`);
      return;
    }
    const capabilities = idsOf(manifest.capabilities);
    drivers.set(id, { id, name, version, capabilities, driver, lconn: { sha256, file, dir } });
    console.log(`[data/connectors] 已加载 .lconn ${id}@${version}（sha256 ${sha256.slice(0, 12)}）`);
  } catch (error) {
    // Caught for each file, so a damaged package costs only itself.
    warn(`.lconn 加载失败 ${path.basename(file)}：${describeError(error)}`);
  }
}

/** Capabilities may be told as their ids or as records. */
function idsOf(capabilities: unknown): string[] {
  if (!Array.isArray(capabilities)) return [];
  // Both ['bas.list'] and [{ id: 'bas.list' }] give ['bas.list']; entries without an id are
  // dropped.
  return capabilities.map((one) => textOf(one) || textOf(asRecord(one).id)).filter(Boolean);
}

/**
 * Of a package only the hash and the bare file name are passed on, not the folders where it lies.
 * A driver that names no base gets a fixed label if it is a package, and an empty upstream
 * otherwise.
 */
function rowOf({ id, name, version, capabilities, driver, lconn }: DriverEntry): ConnectorListRow {
  return {
    id,
    name,
    version,
    configured: true,
    capabilities,
    upstream: driver.base || (lconn ? 'lconn（子进程）' : ''),
    ...(lconn && { lconn: { sha256: lconn.sha256, file: path.basename(lconn.file) } }),
  };
}

/** The reason follows today's configuration, though the table doesn't. */
function placeholder({ id, name, version, capabilities, ...builtin }: Builtin): ConnectorListRow {
  // An empty token means that there is an address but no token. Settings of null, as for a
  // connector that is switched off, give undefined here and so the reason about the base.
  const lacksToken = builtin.settings(readConfigFile())?.token === '';
  const reason = lacksToken ? `缺 token（${builtin.tokenVariable}）` : `未配置 base（${builtin.baseVariable}）`;
  return { id, name, version, configured: false, capabilities, reason };
}

function warn(text: string): void {
  console.warn(`[data/connectors] ${text}`);
}
