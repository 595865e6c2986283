/*
 * Checks how skill texts are summed up, which files count as skills, and that the gateway hands
 * out nothing outside their folder.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { startGateway } from '#tests/gateway';
import { setEnv, tempDir } from '#tests/support';
import { listSkills, readSkill, summarizeSkill } from './skills.ts';

test('a skill is summed up by its heading and the beginning of its text', () => {
  // Each row holds text, title and summary. `𠮷` is one character but two UTF-16 units, so 120 of
  // them fit uncut and the 121st brings the ellipsis; `chars` counts the same way. In the second
  // row `## 小节` is no title and stays in the summary.
  const cases: [string, string, string][] = [
    ['# 标题 \r\n\r\n第一行\n第二行\n', '标题', '第一行 第二行'],
    ['---\nname: x\n---\n\n## 小节\n# 泵\n正文', '泵', '## 小节 正文'],
    ['#没有空格\n文', 'id', '#没有空格 文'],
    ['𠮷'.repeat(120), 'id', '𠮷'.repeat(120)],
    ['𠮷'.repeat(121), 'id', `${'𠮷'.repeat(120)}…`],
  ];
  for (const [text, title, summary] of cases) {
    assert.deepEqual(summarizeSkill('id', text), { id: 'id', title, summary, chars: [...text].length });
  }
});

test('only sound skill files are listed', (t) => {
  const root = tempDir(t);
  setEnv(t, { DAVUDOV_INSTALL_DIR: root });
  // The folder does not exist yet, which gives an empty list and no error.
  assert.deepEqual(listSkills(), []);
  const folder = path.join(root, 'packages', 'runtime', 'persona', 'skills');
  // A directory whose name ends in `.md` must not pass for a skill.
  fs.mkdirSync(path.join(folder, 'folder.md'), { recursive: true });
  for (const name of ['b.md', 'a-1.md', 'Big.md', 'a_b.md', '-a.md', 'a.txt'])
    fs.writeFileSync(path.join(folder, name), '');
  // 614,400 bytes exceed the 524,288 allowed in the list, yet the text can still be read by its
  // id, even with spaces around it.
  fs.writeFileSync(path.join(folder, 'long.md'), 'x'.repeat(600 << 10));
  assert.deepEqual(
    listSkills().map(({ id }) => id),
    ['a-1', 'b'],
  );
  assert.equal(readSkill(' long ')?.length, 600 << 10);
});

test('skills are read through the gateway, and nothing beside them', async (t) => {
  const gateway = await startGateway(t);
  const { skills } = (await gateway.get('/skills')).body.data;
  assert.equal(skills[0].title, '技能：交付 CS 应用（桌面客户端形态）');
  assert.match((await gateway.get('/skills/cs-app')).body.data.text, /^# 技能/);
  // Encoded, the slash stays inside one path segment and the id arrives whole. It is then refused
  // as an id, with status 200 and the error in `data`.
  const id = '../modes/brief';
  assert.deepEqual(await gateway.get(`/skills/${encodeURIComponent(id)}`), {
    status: 200,
    body: { code: 0, message: 'success', data: { id, text: null, error: 'skill_not_found' } },
  });
});
