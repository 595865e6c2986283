/*
 * Tries the small drawings service end to end in a browser: it builds the pages, starts the
 * service on temporary folders, signs in, uploads, and then looks at both the table and the disk.
 * A wrong password and a repeated name are refused along the way.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { codeRoot } from '#common';
import { tempDir } from '#tests/support';
import { buildPages } from '../../scripts/build-pages.ts';
import { openPage } from './browser.ts';
import { createDrawings } from './small-service.ts';

test('a small service has a console, a log-in, a document, an upload and a table', async (t) => {
  const [folder, pages] = [tempDir(t), tempDir(t)];
  await buildPages([{ pages: path.join(codeRoot, 'tests/browser/kit'), out: pages }]);
  const service = await createDrawings({ folder, pages, password: 'geheim' });
  const running = await service.listen({ port: 0 });
  t.after(() => running.stop());

  const page = await openPage(t, `${running.url}/`);
  const signIn = async (password: string) => {
    await page.getByLabel('账号').fill('李工');
    await page.getByLabel('密码').fill(password);
    await page.keyboard.press('Enter');
  };
  await signIn('falsch');
  await page.getByText('账号或密码不正确').waitFor();
  await signIn('geheim');
  await page.getByText('还没有图纸').waitFor();

  const upload = async () => {
    await page.getByRole('button', { name: '上传图纸' }).click();
    // 3 << 20 is 3,145,728 bytes, well under the service's limit of 64 << 20.
    const buffer = Buffer.alloc(3 << 20, 1);
    await page
      .locator('input[type=file]')
      .setInputFiles({ name: '泵房 平面.pdf', mimeType: 'application/pdf', buffer });
    await page.getByRole('button', { name: '上传', exact: true }).click();
  };
  await upload();
  await page.getByRole('cell', { name: '泵房 平面.pdf' }).waitFor();
  await page.getByRole('cell', { name: '李工' }).waitFor();
  // The same name again: the refusal must leave one stored file and no rest of the rejected body
  // in the folder.
  await upload();
  await page.getByText('已有同名图纸：泵房 平面.pdf').waitFor();
  assert.equal(fs.readdirSync(path.join(folder, 'files')).length, 1);
  assert.deepEqual(fs.readdirSync(folder).sort(), ['cabinet.json', 'files']);
});
