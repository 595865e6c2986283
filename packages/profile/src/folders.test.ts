/*
 * Checks that a chosen folder which is missing makes the agent fall back to the usual one, and
 * that its return is noticed.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { replaceJson } from '#common';
import { setEnv, tempDir } from '#tests/support';
import { isWorkspaceThere, readWorkspaceDir } from './folders.ts';

test('the agent works elsewhere while its chosen folder is away, and that can be told', (t) => {
  const folder = tempDir(t);
  // The home folder comes from `HOME` or, on Windows, `USERPROFILE`. A named workspace would win
  // over the chosen one.
  setEnv(t, { HOME: folder, USERPROFILE: folder, DAVUDOV_INSTALL_DIR: folder, DAVUDOV_WORKSPACE: undefined });
  const chosen = path.join(folder, 'drive/workspace');
  replaceJson(path.join(folder, 'config/workspace.json'), { path: chosen });
  const usual = path.join(folder, 'DavudovTarnello/workspace');
  // Reading creates the usual folder, yet the second answer still concerns the chosen one.
  assert.deepEqual([readWorkspaceDir(), isWorkspaceThere()], [usual, false]);
  fs.mkdirSync(chosen, { recursive: true });
  assert.deepEqual([readWorkspaceDir(), isWorkspaceThere()], [chosen, true]);
});
