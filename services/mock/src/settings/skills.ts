import fs from 'node:fs';
import path from 'node:path';
import { cutPoints, installPath } from '#common';
import type { SkillSummary } from '#contracts/settings';

const SKILL_ID = /^[a-z0-9][a-z0-9-]{0,63}$/;
const MAX_BYTES = 512 << 10;
const SUMMARY_CHARS = 120;

const skillFolder = () => installPath('packages', 'runtime', 'persona', 'skills');

/** The texts that can be added to the agent's persona for a turn. One that can't be read is left out. */
export function listSkills(): SkillSummary[] {
  let names: string[];
  try {
    names = fs.readdirSync(skillFolder()).sort();
  } catch {
    return [];
  }
  return names
    .filter((name) => name.endsWith('.md') && isListed(path.join(skillFolder(), name)))
    .map((name) => name.slice(0, -'.md'.length))
    .flatMap((id) => {
      const text = readSkill(id);
      return text === null ? [] : [summarizeSkill(id, text)];
    });
}

function isListed(file: string): boolean {
  const stat = fs.statSync(file, { throwIfNoEntry: false });
  return stat?.isFile() === true && stat.size <= MAX_BYTES;
}

export function summarizeSkill(id: string, text: string): SkillSummary {
  const heading = /^#[^\S\n]+(.*)$/m;
  const body = text
    .replace(/^---[\s\S]*?---\s*/m, '') // what stands before the text is for programs
    .replace(heading, '')
    .replace(/\s+/g, ' ')
    .trim();
  return {
    id,
    title: heading.exec(text)?.[1]?.trim() || id,
    summary: cutPoints(body, SUMMARY_CHARS, '…'),
    chars: [...text].length,
  };
}

/** The whole text of a skill; null when there is none of that id. */
export function readSkill(id: string): string | null {
  const name = id.trim();
  if (!SKILL_ID.test(name)) return null;
  try {
    return fs.readFileSync(path.join(skillFolder(), `${name}.md`), 'utf8');
  } catch {
    return null;
  }
}
