/*
 * Drives the agent's app tools through whole chat turns against a model double. The steps build on
 * each other: an empty list, a delivery, a repeated delivery, an adoption, then the status.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { read, startChat } from '#tests/chat';
import { modelScript } from '#tests/doubles/model';
import { writeApp } from './apps.fixture.ts';

test('the agent lists, delivers and looks up the apps that it has written', async (t) => {
  const { gateway, model } = await startChat(t);
  const use = async (tool: string, input = {}) => {
    const turn = read(gateway, '/chat/stream', { message: modelScript({ tool, input }, '好') });
    await turn.see('done');
    await turn.ended;
    // The script calls the tool and then answers, so the last message of the last model request
    // carries the tool's result.
    return JSON.stringify(model.requests.at(-1)!.body.messages.at(-1)!.content);
  };
  assert.match(await use('app_list'), /工作区还没有应用。/);
  writeApp(gateway, 'pump', { 'app.json': { name: '水泵' }, 'index.html': '1' });
  assert.match(
    await use('app_deliver', { name: 'pump', summary: '第一版' }),
    /已登记修订 v1（sha256 .{4}…，.+，2 文件，摘要：第一版）/,
  );
  assert.match(await use('app_deliver', { name: 'pump', summary: '再来' }), /没有产生新修订（仍是 v1，/);
  await gateway.send('POST', '/apps/pump/adopt', { version: '1.2.0' });
  // Delivery counted two files; adoption has since added a third.
  assert.match(await use('app_list'), /- pump（web，3 文件，修订 v1，已纳管 v1\.2\.0）/);
  assert.match(await use('app_status', { name: 'pump' }), /已纳管版本与最新修订相同.+「第一版」.+已冻结/);
  assert.match(await use('app_status', { name: 'fan' }), /应用「fan」不在工作区/);
});
