import fs from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { asRecord, describeError, installPath, readJson } from '#common';
import { type ConnectorDriver, isConnectorId } from '#contracts/connectors';
import { type BuiltinSettings, duvPumpSettings, iotPlatformSettings } from './config.ts';

/** A connector that the service knows by its id and runs in its own process, where it is installed. */
export interface Builtin {
  id: string;
  /** What its module exports to make the driver. */
  factory: string;
  settings(config: Record<string, unknown>): BuiltinSettings | null;
  baseVariable: string;
  tokenVariable: string;
  /** What the log says when it has an address and no token. */
  lacking: string;
  /** Shown while it isn't configured. */
  name: string;
  version: string;
  capabilities: string[];
}

export const BUILTINS: Builtin[] = [
  {
    id: 'duv-pump',
    factory: 'createDuvPumpDriver',
    settings: duvPumpSettings,
    baseVariable: 'DUV_ENGINE_BASE',
    tokenVariable: 'DUV_ENGINE_TOKEN',
    lacking: '缺 token',
    name: 'DUV 给排水水泵（示范线）',
    version: '1.0.0',
    capabilities: ['duv.pump.list', 'duv.pump.properties', 'duv.pump.control'],
  },
  {
    id: 'iot-platform',
    factory: 'createIotPlatformDriver',
    settings: iotPlatformSettings,
    baseVariable: 'IOT_BASE',
    tokenVariable: 'IOT_TOKEN',
    lacking: '缺 token（IOT_TOKEN）',
    name: 'Tarnello物联平台（KVNP 北向）',
    version: '1.0.0',
    capabilities: ['iot.topology', 'iot.devices', 'iot.attributes', 'iot.history', 'iot.thingmodel'],
  },
];

type Module = Record<string, unknown>;

const modules = new Map<string, Module>();

/** The connectors that are installed beside the service, and where their modules would be. */
export function discoverBuiltinConnectors(): { id: string; entryPath: string }[] {
  const root = installPath('connectors');
  return fs.globSync('*/connector.json', { cwd: root }).flatMap((name) => {
    const { id } = asRecord(readJson<unknown>(path.join(root, name), null));
    return isConnectorId(id) ? [{ id, entryPath: path.join(root, id, 'src', 'index') }] : [];
  });
}

/** Once, before the service listens: the table of drivers is then made without waiting. */
export async function loadBuiltinConnectors(): Promise<void> {
  for (const { id, entryPath } of discoverBuiltinConnectors()) {
    const file = ['.ts', '.js', '.mjs'].map((ending) => entryPath + ending).find((name) => fs.existsSync(name));
    if (!file || modules.has(id)) continue;
    try {
      modules.set(id, await import(pathToFileURL(file).href));
    } catch (error) {
      console.warn(`[data/connectors] 内置连接器 ${id} 驱动加载失败（按未配置处理）：${describeError(error)}`);
    }
  }
}

/** Makes the driver of a built-in connector. Fails when its module isn't there or doesn't do what it should. */
export function startBuiltin({ id, factory }: Builtin, settings: BuiltinSettings) {
  const module = modules.get(id);
  if (!module) throw new Error(`驱动模块未加载（connectors/${id}/src/index）`);
  const operation = (name: string) => {
    const found = module[name];
    if (typeof found !== 'function') throw new Error(`驱动模块没有导出 ${name}`);
    return found as (...args: unknown[]) => unknown;
  };
  const manifest = asRecord(operation('readManifest')());
  return { manifest, driver: operation(factory)(settings) as ConnectorDriver };
}
