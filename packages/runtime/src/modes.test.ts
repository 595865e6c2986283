/*
 * Checks how reply modes are resolved, how answers are measured and cut to a mode's budget, and
 * how the persona is assembled. The measuring tests use only strings; the persona tests read
 * either the shipped fragments or a temporary folder that is filled step by step, so the order of
 * its writes matters.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { codeRoot } from '#common';
import { tempDir } from '#tests/support';
import {
  composePersona,
  countChars,
  MODE_IDS,
  MODES,
  overBudget,
  resolveMode,
  splitCodeBlocks,
  truncateToBudget,
} from './modes.ts';

test('a request names a mode by its exact id', () => {
  // Blank input gives the default. 'toString' exists on every object by inheritance, so only a
  // check for own keys rejects it.
  const cases: [unknown, string | null][] = [
    [undefined, 'standard'],
    ['  ', 'standard'],
    [' brief ', 'brief'],
    ['Brief', null],
    ['toString', null],
  ];
  for (const [given, mode] of cases) assert.equal(resolveMode(given), mode, String(given));
});

test('an answer is measured without white space, and in the mode for building without its code', () => {
  assert.equal(countChars('a \u3000b\n中'), 3);
  assert.equal(overBudget('字 '.repeat(300), 'standard').over, false);
  assert.equal(overBudget('字'.repeat(301), 'standard').over, true);
  // Forty characters are within the budget of 80; the fourth line exceeds the limit of three.
  assert.deepEqual(overBudget('十个字的一行文字在此\n'.repeat(4), 'brief'), { over: true, chars: 40, lines: 4 });
  const code = `\`\`\`js\n${'x'.repeat(1000)}\n\`\`\``;
  // The code is left out of the characters but not of the lines.
  assert.deepEqual(overBudget(`${code}${'字'.repeat(150)}`, 'build'), { over: false, chars: 150, lines: 3 });
  assert.equal(splitCodeBlocks('a ```never closed').prose, 'a ```never closed');
});

test('an answer is cut to its budget, at the end of a sentence where one is near', () => {
  const cut = truncateToBudget('字'.repeat(500), 'standard');
  // The suffix takes 8 of the 300 characters, leaving 292.
  assert.equal(cut, `${'字'.repeat(292)}（已按标准压缩）`);
  assert.equal(overBudget(cut, 'standard').over, false);
  assert.equal(
    truncateToBudget(`${'字'.repeat(200)}。${'尾'.repeat(300)}`, 'standard'),
    `${'字'.repeat(200)}。（已按标准压缩）`,
  );
  // The sentence ends before the middle of the 292 kept characters, so it is ignored and the full
  // budget used.
  assert.equal(countChars(truncateToBudget(`${'字'.repeat(100)}。${'尾'.repeat(400)}`, 'standard')), 300);
  // Empty lines don't count towards the three and are dropped.
  assert.equal(truncateToBudget('一\n二\n\n三\n四\n五\n六', 'brief'), '一\n二\n三（已按极简压缩）');
  assert.equal(truncateToBudget(` ${'字'.repeat(500)} `, 'build'), '字'.repeat(500));
});

test('the shipped persona states the budget of every mode', () => {
  for (const mode of MODE_IDS) {
    const persona = composePersona({ root: codeRoot, mode, skills: [] });
    assert.match(persona, /^# 你是 Tarnello 助手/);
    assert.match(persona, new RegExp(`不超过 ${MODES[mode].budget} 字`));
  }
  assert.match(composePersona({ root: codeRoot, mode: 'build' }), /# 技能：交付 CS 应用/);
});

test('the persona is put together from what is there', (t) => {
  const root = tempDir(t);
  const write = (name: string, text: string) => {
    const file = path.join(root, 'packages/runtime', name);
    fs.mkdirSync(path.dirname(file), { recursive: true });
    fs.writeFileSync(file, `\n${text}\n`);
  };
  assert.equal(composePersona({ root, mode: 'standard' }), '');
  // persona.md serves only until base.md exists, as the later write shows.
  write('persona.md', 'older');
  write('persona/modes/build.md', 'mode');
  write('persona/skills/cs-app.md', 'skill');
  assert.equal(composePersona({ root, mode: 'build' }), 'older\n\nmode\n\nskill');
  write('persona/base.md', 'base');
  assert.equal(composePersona({ root, mode: 'build', skills: [] }), 'base\n\nmode');
  // Trimming makes the first two one skill; the next three fail the id pattern, and the last has
  // no file.
  const skills = ['cs-app', ' cs-app ', 'CS-APP', '../modes/build', 'a_b', 'none'];
  assert.equal(composePersona({ root, mode: '', skills }), 'base\n\nskill');
});
