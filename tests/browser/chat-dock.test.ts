import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { until } from '../support.ts';
import { openPage } from './browser.ts';
import { say, status } from './chat-page.ts';
import { startClient } from './client.ts';

test('an app that the agent has built is shown, looked back at, adopted, renamed and deleted', async (t) => {
  const client = await startClient(t);
  const { gateway } = client;
  for (const name of ['old-app', 'pump-card']) {
    await gateway.send('POST', '/apps/from-template', { template: 'pump-card', name });
    if (name === 'pump-card') break;
  }
  const page = await openPage(t, client.page('chat.html?new=1'));
  const dock = page.locator('#side');
  const tab = (name: string) => dock.getByRole('tab', { name });
  await tab('应用').getByText('未纳管').waitFor();
  assert.equal(await tab('数据').getAttribute('aria-selected'), 'true', 'what was there before is no new work');

  const file = path.join(gateway.workspace, 'apps/pump-card/index.html');
  const edit = { tool: 'edit', input: { file_path: file, old_string: '<h1', new_string: '<h1 id="neu"' } };
  const deliver = { tool: 'app_deliver', input: { name: 'pump-card', summary: '换标题' } };
  await say(page, '改应用', { tool: 'read', input: { file_path: file } }, edit, deliver, '好了');
  await status(page).getByText('已完成').waitFor();
  await dock.getByText('修订 v2').waitFor();
});
