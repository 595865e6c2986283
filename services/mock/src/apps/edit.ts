import fs from 'node:fs';
import path from 'node:path';
import { describeError, isRecord, Refusal, textOf } from '#common';
import type { AppManifest } from '#contracts/apps';
import { readWorkspaceDir } from '#profile';
import { invalidateAppTokens } from './data/tokens.ts';
import { appNamed, findApp, inTurn, listApps, listFiles, safeName, type WorkspaceApp } from './folders.ts';
import { manifestStore, readManifest } from './identity.ts';

const LONGEST_NAME = 40;

/** Changes the name that people see. Folder, identity and adoption stay. */
export function renameApp(name: string, wanted: unknown): { name: string; displayName: string } {
  if (!name || safeName(name) !== name) throw new Refusal('bad_app_name', '应用标识不合法');
  const app = findApp(name);
  if (!app) throw new Refusal('app_not_found', '应用不存在');
  const next = typeof wanted === 'string' ? wanted.trim() : '';
  if (!next) throw new Refusal('name_required', '应用名不能为空');
  if ([...next].length > LONGEST_NAME) throw new Refusal('name_too_long', `应用名不能超过 ${LONGEST_NAME} 个字`);
  if (/\.\.|[/\\\0-\x1f\x7f]/.test(next)) throw new Refusal('bad_name', '应用名不能包含 / \\ .. 或控制字符');
  if (!readManifest(app)) {
    const missing = !fs.existsSync(path.join(app.folder, 'app.json'));
    if (missing) throw new Refusal('manifest_missing', '应用清单缺失，无法重命名');
    throw new Refusal('bad_manifest', 'app.json 格式不正确，无法重命名');
  }
  const others = listApps().filter((other) => other.name !== app.name);
  if (others.some((other) => other.name === next || textOf(readManifest(other)?.name) === next)) {
    throw new Refusal('name_exists', `应用名「${next}」已被使用`);
  }
  try {
    manifestStore(app).changeNow((manifest) => {
      manifest.name = next;
    });
  } catch (error) {
    throw new Refusal('rename_failed', `重命名失败：${describeError(error)}`);
  }
  return { name: next, displayName: next };
}

/** Puts fields into `app.json`, in place of those of the same name. */
export function mergeManifest(app: WorkspaceApp, fields: unknown): AppManifest {
  if (!isRecord(fields)) throw new Refusal('bad_body', '请求体必须是 JSON 对象');
  try {
    const changed = manifestStore(app).changeNow((manifest) =>
      Object.assign(manifest, fields, { updatedAt: new Date().toISOString() }),
    );
    invalidateAppTokens(app.name); // it may name another key now
    return changed;
  } catch (error) {
    throw new Refusal('write_failed', `write_failed: ${describeError(error)}`);
  }
}

/** Deletes an app with all its revisions. One that the user has adopted goes only on purpose. */
export async function deleteApp(app: WorkspaceApp, force: boolean): Promise<void> {
  if (!force && fs.existsSync(path.join(app.folder, 'adopted.json'))) {
    throw new Refusal('app_adopted', '已纳管应用不能直接删除，请先在"应用市场下架/解绑"');
  }
  try {
    await inTurn(app, () => fs.rmSync(app.folder, { recursive: true }));
  } catch (error) {
    throw new Refusal('delete_failed', `delete_failed: ${describeError(error)}`);
  }
}

/** What an app consists of, for people to keep or to send along with a question. */
export function exportApp(name: string) {
  const app = appNamed(name);
  return {
    app: name,
    exportedAt: new Date().toISOString(),
    workspace: readWorkspaceDir(),
    manifest: readManifest(app),
    files: listFiles(app.folder),
  };
}
