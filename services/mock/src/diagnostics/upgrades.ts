import { describeError, documentStore, isRecord, newestFirst } from '#common';
import type { UpgradeRecord } from '#contracts/diagnostics';
import * as variables from '../variables.ts';
import type { BuildInfo } from './version.ts';

const listIn = (found: unknown = []): unknown[] | null => (Array.isArray(found) ? found : null);

const historyFile = () =>
  documentStore(variables.versionHistoryFile(), listIn, {
    damaged: 'set-aside',
  });

/** Every version that ran on this machine, newest first. */
export function readUpgrades(): UpgradeRecord[] {
  // Reversed first, so that of two records with the same time the later one comes first.
  return historyFile()
    .read()
    .filter(isUpgrade)
    .reverse()
    .sort(newestFirst(({ at }) => at));
}

/** Notes the running version when it is not the one that ran last. */
export function noteVersion({ version, builtAt }: Pick<BuildInfo, 'version' | 'builtAt'>): void {
  const last = readUpgrades()[0];
  if (last?.to === version) return;
  const record: UpgradeRecord = { at: new Date().toISOString(), from: last?.to ?? null, to: version, builtAt };
  try {
    historyFile().changeNow((history) => history.push(record));
  } catch (error) {
    console.warn(`[about] 版本升级记录写入失败（安装目录只读？）:${describeError(error)}`);
  }
}

function isUpgrade(value: unknown): value is UpgradeRecord {
  return isRecord(value) && typeof value.to === 'string' && value.to !== '' && typeof value.at === 'string';
}
