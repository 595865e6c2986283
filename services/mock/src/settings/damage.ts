import fs from 'node:fs';
import path from 'node:path';
import { isRecord, readJson } from '#common';
import type { Damaged } from '#contracts/settings';

/**
 * What to tell the user of a settings file that holds something else than it should; nothing when it is in order or
 * missing. `instead` says what holds meanwhile.
 */
export function damageOf(file: string, instead: string, isSound: (found: unknown) => boolean = isRecord): Damaged {
  if (!fs.existsSync(file) || readJson(file, null, isSound) !== null) return {};
  const name = path.join(path.basename(path.dirname(file)), path.basename(file)).replaceAll(path.sep, '/');
  return { damage: `设置文件 ${name} 已损坏，${instead}。下次保存时，原文件会改名留在它旁边。` };
}
