import fs from 'node:fs';
import path from 'node:path';
import { asRecord, describeError, installPath, parseJsonFile, recordsIn, textOf } from '#common';

/** A robot or hook that every notice goes to. */
export interface RelayTarget {
  id?: string;
  /** `dingtalk`, `wecom`, `feishu` or `generic`, in any letter case; whatever else it says counts as `generic`. */
  type?: string;
  url: string;
  /** With which a DingTalk robot wants its requests signed. */
  secret?: string;
}

export interface RelayConfig {
  /** Who sends notices shows it. Nobody can while it is empty. */
  token: string;
  targets: RelayTarget[];
}

export function loadConfig(env: NodeJS.ProcessEnv): RelayConfig {
  const file = path.resolve(env.RELAY_CONFIG || installPath('services', 'config', 'webhook-relay.json'));
  const stored = asRecord(
    parsed('配置解析失败（按空处理）', () => (fs.existsSync(file) ? parseJsonFile(file) : undefined)),
  );
  const listed = env.RELAY_TARGETS;
  const given = listed ? parsed('RELAY_TARGETS 非法', () => JSON.parse(listed)) : undefined;
  return {
    token: env.RELAY_TOKEN ?? textOf(stored.token),
    targets: recordsIn(given === undefined ? stored.targets : given).map(targetIn),
  };
}

function parsed(fault: string, read: () => unknown): unknown {
  try {
    return read();
  } catch (error) {
    console.warn(`[relay] ${fault}：${describeError(error)}`);
    return undefined;
  }
}

function targetIn({ id, type, url, secret }: Record<string, unknown>): RelayTarget {
  const optional = (value: unknown) => textOf(value) || undefined;
  return { id: optional(id), type: optional(type), url: textOf(url), secret: optional(secret) };
}
