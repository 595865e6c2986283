/*
 * Checks what lies in the code folder: the start script, the README's sections, the listed
 * documents and the design folder. One item also asks the gateway whether it is up. Names are
 * resolved against `codeRoot`, so the working directory doesn't matter.
 */
import fs from 'node:fs';
import path from 'node:path';
import { codeRoot } from '#common';
import type { Lab } from './lab.ts';

const HEADINGS = ['## 快速开始', '## 配置', '## 排障'];
const DOCUMENTS = ['CONTRIBUTING.md', 'SECURITY.md', 'docs/GITHUB_协作规范.md'];

export async function checkDelivery({ ask, record }: Lab): Promise<void> {
  record('G-02', '一键验收脚本', true, '本脚本即 G-02');

  const hasLauncher = isThere('scripts/start-davudov.ts');
  // The capability list is asked only if the health address doesn't answer 200; either one proves
  // the gateway up.
  const isUp = (await ask('GET', '/health')).status === 200 || (await ask('GET', '/cap/list')).status === 200;
  record('G-01', '一键启动', hasLauncher && isUp, `script=${hasLauncher} mockUp=${isUp}`);

  const readme = isThere('README.md') ? fs.readFileSync(inRoot('README.md'), 'utf8') : '';
  const headings = HEADINGS.filter((heading) => readme.includes(heading)).length;
  const documents = DOCUMENTS.filter(isThere).length;
  const designs = isThere('docs/design') ? fs.readdirSync(inRoot('docs/design')).length : 0;
  // A missing README or design folder counts as zero above, so it fails here and doesn't throw.
  const isWhole = headings === HEADINGS.length && documents === DOCUMENTS.length && designs > 0;
  const told = `README 三节=${headings}/3 协作文档=${documents}/3 设计文档=${designs}`;
  record('G-03', '文档齐全', isWhole, told);
}

const inRoot = (name: string) => path.join(codeRoot, name);
const isThere = (name: string) => fs.existsSync(inRoot(name));
