import fs from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';

/**
 * What the run asks of the connector: a deployment's own, with thing models and history, which is installed in place of
 * the small one that comes with the project.
 */
export interface ConnectorModules {
  createIotPlatformDriver(options: {
    base: string;
    token: string;
    timeoutMs: number;
    cacheTtlMs: number;
    concurrency: number;
  }): PlatformDriver;
  createPlatformClient(options: { base: string; token: string; timeoutMs: number }): PlatformClient;
  createThingModel(options: { client: PlatformClient }): { list(): Promise<Map<string, unknown[]>> };
  expandCombos(topology: unknown): Place[];
}

interface PlatformClient {
  get(path: string, options: { ttlMs: number }): Promise<unknown>;
}

export interface PlatformDriver {
  base: string;
  health(): Promise<{ ok: boolean; status: number; elapsedMs: number; code?: string; error?: string }>;
  catalog(): Promise<PlatformCatalog>;
  properties(key: string): Promise<PlatformProperties>;
  history(
    key: string,
    property: string,
    span: { hours: number; page: number; pageSize: number },
  ): Promise<{ deviceKey: string; property: string; items: unknown[]; hasMore: boolean; capped: boolean }>;
}

export interface Place {
  projectCode: string;
  locationCode: string;
  systemCode: string;
}

export interface PlatformDevice extends Place {
  key: string;
  /** Absent when the platform has no instance for this device. */
  deviceId?: string;
  code: string;
  name: string;
}

export interface PlatformCatalog {
  devices: PlatformDevice[];
  count: number;
  online: number;
  partial: boolean;
  warnings: { combo: string; error: string }[];
}

export interface PlatformProperties {
  total: number;
  translated: number;
  deviceId: string;
  profileId?: string;
  profileVersion?: string;
  items: { key: string; label: string; value: unknown; unit?: string; category: string; known: boolean }[];
}

const MODULES = {
  index: 'createIotPlatformDriver',
  client: 'createPlatformClient',
  thingmodel: 'createThingModel',
  catalog: 'expandCombos',
} as const;

/** Reads the four modules from the connector's folder. */
export async function loadConnector(folder: string): Promise<ConnectorModules> {
  // All are looked for before one is read: another connector may lie there, which is not to be started.
  const files = Object.entries(MODULES).map(([name, operation]) => ({ operation, file: moduleIn(folder, name) }));
  const found = files.map(async ({ operation, file }) => {
    const module = await import(pathToFileURL(file).href);
    if (typeof module[operation] !== 'function') throw new Error(`${file} 没有 ${operation}`);
    return [operation, module[operation]];
  });
  return Object.fromEntries(await Promise.all(found));
}

function moduleIn(folder: string, name: string): string {
  const file = ['.ts', '.mjs', '.js'].map((ending) => path.join(folder, name + ending)).find(fs.existsSync);
  if (!file) throw new Error(`找不到连接器模块 ${path.join(folder, name)}`);
  return file;
}
