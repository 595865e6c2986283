/*
 * Runs `textOfAnswer` on each kind of content part in a temporary workspace, then once more with
 * `tool-files` turned into a link that leads out of it. All cases share that workspace, so files
 * stored by the earlier ones are still there at the end.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { tempDir } from '#tests/support';
import { textOfAnswer } from './answer.ts';

test('an answer reaches the model, in whatever form it comes', (t) => {
  const folder = tempDir(t);
  const workspace = { folder, free: false, closed: [], temporary: '' };
  const data = Buffer.from('data').toString('base64');
  const file = (type: string, uri = '') => ({ type: 'resource', resource: { uri, mimeType: type, blob: data } });
  // The endings come by different ways: `.xls` from the uri's path, `.md` from the type because
  // the path `/` has no ending, `.bin` because neither can be used.
  const told: [content: unknown, text: RegExp][] = [
    [[{ type: 'text', text: 'on' }, { type: 'text', text: 'off' }, null], /^on\noff$/],
    [[{ type: 'resource_link', uri: 'http://pumps/3', name: 'pump 3' }], /^链接： pump 3 http:\/\/pumps\/3$/],
    [[{ type: 'audio', data, mimeType: 'audio/x-wav' }], /^\[文件已存到工作区：tool-files\/\w+\.wav\]$/],
    [[file('application/vnd.ms-excel', 'file:///reports/%E6%9C%88.xls')], /\.xls\]$/],
    [[file('text/markdown', 'https://example.com')], /\.md\]$/],
    [[file('../../x', '::')], /\/\w+\.bin\]$/],
    [[{ type: 'hologram' }], /^\[hologram\]$/],
  ];
  for (const [content, text] of told) assert.match(textOfAnswer({ content }, workspace), text);
  assert.equal(textOfAnswer({ content: [], structuredContent: { on: 2 } }, workspace), '{"on":2}');

  if (process.platform === 'win32') return; // few users may make links there
  // A link can't be made where the folder from the cases above still stands.
  fs.rmSync(path.join(folder, 'tool-files'), { recursive: true });
  fs.symlinkSync(tempDir(t), path.join(folder, 'tool-files'));
  assert.match(textOfAnswer({ content: [file('image/png')] }, workspace), /没能存到工作区：.*在工作区之外/);
});
