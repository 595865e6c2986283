/*
 * Turns the connectors' JSON file and the environment into the settings of the two built-in
 * connectors. A value in a connector's section wins over the environment, and a fixed default
 * comes last; the token alone can be looked up first in a variable that the section names. Null
 * means that there is nothing to connect to, while an empty token is passed on for the caller to
 * judge.
 */
import fs from 'node:fs';
import path from 'node:path';
import { asRecord, cachedFile, describeError, installPath, numberOf, parseJsonFile, textOf } from '#common';

type Fields = Record<string, unknown>;

export interface BuiltinSettings {
  base: string;
  /** Reaches the connector alone. */
  token: string;
  timeoutMs: number;
}

export interface DuvPumpSettings extends BuiltinSettings {
  prefix: string;
}

export interface IotPlatformSettings extends BuiltinSettings {
  cacheTtlMs: number;
  concurrency: number;
}

export function readConfigFile(): Fields {
  const named = process.env.CONNECTORS_CONFIG;
  return readConfig(named ? path.resolve(named) : installPath('config', 'connectors.json'));
}

const readConfig = cachedFile((file): Fields => {
  // Without a file the environment alone can still configure a connector.
  if (!fs.existsSync(file)) return {};
  try {
    return asRecord(parseJsonFile(file));
  } catch (error) {
    // the parser quotes what it found, and tokens stand there
    const fault = error instanceof SyntaxError ? '不是合法的 JSON' : describeError(error);
    console.warn(`[data/connectors] 配置解析失败（按未配置处理）：${file} — ${fault}`);
    return {};
  }
});

/** Null when it is switched off or has no address. */
export function duvPumpSettings(config: Fields): DuvPumpSettings | null {
  const section = asRecord(config['duv-pump']);
  const common = commonSettings(section, 'DUV_ENGINE', 8000);
  return common && { ...common, prefix: textOf(section.prefix) || process.env.DUV_ENGINE_PREFIX || '/engine' };
}

export function iotPlatformSettings(config: Fields): IotPlatformSettings | null {
  const section = asRecord(config['iot-platform']);
  const common = commonSettings(section, 'IOT', 15_000);
  const { cacheTtlMs, concurrency } = section;
  return common && { ...common, cacheTtlMs: numberOf(cacheTtlMs) || 300_000, concurrency: numberOf(concurrency) || 6 };
}

function commonSettings(section: Fields, variables: string, usualMs: number): BuiltinSettings | null {
  const { env } = process;
  const base = textOf(section.base) || textOf(env[`${variables}_BASE`]);
  // Only a literal false switches off, and it does so even when the environment gives an address.
  if (section.enabled === false || !base) return null;
  const token = env[textOf(section.tokenEnv)] || textOf(section.token) || textOf(env[`${variables}_TOKEN`]);
  // A timeout of 0 counts as not given and becomes the usual one, 8000 or 15000 ms.
  return { base, token, timeoutMs: numberOf(section.timeoutMs) || usualMs };
}
