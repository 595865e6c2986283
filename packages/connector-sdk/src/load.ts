import fs from 'node:fs';
import path from 'node:path';
import {
  loadPublicKeys,
  openZip,
  parseManifest,
  sha256Hex,
  unpackFiles,
  verifyAny,
  writeFiles,
  type ZipEntry,
} from '#artifact';
import { asRecord, isFile, isInside, newId, replaceFile, textOf } from '#common';
import { type ConnectorDriver, type ConnectorManifest, isConnectorId } from '#contracts/connectors';
import { hostEnvironment } from './environment.ts';
import { type ConnectorHost, connectorHost } from './host-process.ts';

const MAX_UNPACKED_BYTES = 256 << 20;

export interface LoadOptions {
  /** The package. */
  file: string;
  /** Where packages are unpacked, a folder each. */
  cacheRoot: string;
  /** Handed to the connector as it is. */
  config?: Record<string, unknown>;
  /** Longest wait for the result of one call, its time in the queue included. */
  timeoutMs?: number;
  /** Variables of this process that the connector gets too. */
  envKeys?: string[];
  /** A PEM file with the public keys of whoever may sign connectors. Without it unsigned packages run too. */
  trustKey?: string;
}

export interface LoadedConnector {
  id: string;
  name: string;
  version: string;
  manifest: ConnectorManifest;
  driver: Required<Omit<ConnectorDriver, 'base'>> & Pick<ConnectorDriver, 'base'>;
  /** Of the package file. */
  sha256: string;
  /** Where it was unpacked. */
  dir: string;
}

/** The packages of a folder, in the order of their names. */
export function listLconn(folder: string): string[] {
  return fs
    .globSync('*.lconn', { cwd: folder })
    .sort()
    .map((name) => path.join(folder, name))
    .filter(isFile);
}

/** By package file. */
const hosts = new Map<string, ConnectorHost>();

/**
 * Unpacks a connector and gives its driver at once; the process that runs it starts with the first call. Loading a
 * package again ends the process of the last time. Throws when the package can't be used.
 */
export function loadLconn(options: LoadOptions): LoadedConnector {
  const { cacheRoot, config = {}, timeoutMs = 8000, envKeys = [], trustKey } = options;
  const file = path.resolve(options.file);
  const bytes = fs.readFileSync(file);
  if (trustKey) requireSignature(bytes, file, trustKey);
  const files = unpackFiles(openZip(bytes), MAX_UNPACKED_BYTES);
  const manifest = manifestIn(files);
  const sha256 = sha256Hex(bytes);
  const { connectorId: id, version } = manifest;
  const dir = path.resolve(cacheRoot, `${id}-${sha256.slice(0, 16)}`);
  const entry = textOf(manifest.entry);
  if (!isInside(dir, path.resolve(dir, entry))) throw new Error(`入口不在连接器包内：${entry}`);
  if (!holds(dir, files)) replaceFolder(dir, files);
  useNoneOfThisProgram(cacheRoot);
  const env = { ...hostEnvironment(envKeys, id), CONNECTOR_CONFIG: JSON.stringify(config), CONNECTOR_ENTRY: entry };
  const host = connectorHost({ id, dir, env, timeoutMs });
  hosts.get(file)?.retire();
  hosts.set(file, host);
  return { id, name: manifest.name || id, version, manifest, driver: driverOf(host), sha256, dir };
}

/**
 * Ends the search for a package manifest: below this program's own, a connector in the older module form would fail, and
 * one could import this program's packages and then run in one installation only.
 */
function useNoneOfThisProgram(cacheRoot: string): void {
  const manifest = path.join(cacheRoot, 'package.json');
  if (!fs.existsSync(manifest)) replaceFile(manifest, '{}');
}

function driverOf({ call }: ConnectorHost): LoadedConnector['driver'] {
  const record = (method: string, ...args: unknown[]) => call(method, args) as Promise<Record<string, unknown>>;
  return {
    health: () => record('health'),
    catalog: () => record('catalog'),
    devices: (query) => record('devices', query),
    properties: (deviceCode) => record('properties', deviceCode),
    history: (deviceCode, propertyCode, options) => record('history', deviceCode, propertyCode, options),
    callService: (deviceCode, service, params) => call('callService', [deviceCode, service, params]),
  };
}

function requireSignature(bytes: Buffer, file: string, trustKey: string): void {
  const signature = `${file}.sig`;
  if (!fs.existsSync(signature)) throw new Error(`连接器包没有签名：找不到 ${signature}`);
  if (!verifyAny(loadPublicKeys(trustKey), bytes, fs.readFileSync(signature, 'utf8'))) {
    throw new Error('连接器包签名无效（不是受信任的密钥签的，或包已被改动）');
  }
}

function manifestIn(files: ZipEntry[]): ConnectorManifest {
  const found = files.find(({ name }) => name === 'manifest.json');
  if (!found) throw new Error('连接器包里没有 manifest.json');
  const manifest = asRecord(parseManifest(found.data));
  if (!isConnectorId(manifest.connectorId)) throw new Error(`connectorId 不合法：${manifest.connectorId ?? ''}`);
  return manifest as ConnectorManifest;
}

/** Whether a folder still has every file as it was packed: whatever changed since then must not run. */
function holds(folder: string, files: ZipEntry[]): boolean {
  return files.every(({ name, data }) => {
    try {
      return fs.readFileSync(path.resolve(folder, name)).equals(data);
    } catch {
      return false;
    }
  });
}

function replaceFolder(folder: string, files: ZipEntry[]): void {
  const fresh = newId(`${folder}.tmp-`);
  try {
    writeFiles(fresh, files);
    fs.rmSync(folder, { recursive: true, force: true });
    fs.renameSync(fresh, folder);
  } catch (error) {
    fs.rmSync(fresh, { recursive: true, force: true });
    if (!holds(folder, files)) throw error; // else another process was faster
  }
}
