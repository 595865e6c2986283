import { html, render } from 'lit';
import { repeat } from 'lit/directives/repeat.js';
import type { SkillSummary } from '#contracts/settings';
import { store } from '#kit';
import { skillList } from '../../data/client/skills.ts';
import { S, sessionKey } from '../chat-state.ts';
import { type Popup, popup } from '../controls/popup.ts';
import { $ } from '../messages/index.ts';

// What a session's turns bring along of the skills: the reply mode's own, until the user has chosen others.

export const SKILLS_KEY_PREFIX = 'davudov.skills.';
const SKILL_ID = /^[a-z0-9][a-z0-9-]{0,63}$/;
const SKILLS_MAX = 20;

/** What the gateway adds by itself in each reply mode. */
export const DEFAULT_SKILLS: Record<string, readonly string[]> = { build: ['cs-app'] };

export interface SkillInfo {
  id: string;
  title: string;
  summary: string;
}

export function skillsKey(sessionId: string): string {
  return SKILLS_KEY_PREFIX + sessionKey(sessionId.trim());
}

export function defaultSkillsOf(mode: string): string[] {
  return [...(Object.hasOwn(DEFAULT_SKILLS, mode) ? DEFAULT_SKILLS[mode]! : [])];
}

/** The session's own choice, as the browser keeps it; null while it follows its mode. */
export function readSkills(sessionId: string): string[] | null {
  const stored = store.getJson<unknown>(skillsKey(sessionId));
  return Array.isArray(stored) ? validIds(stored) : null;
}

/** Null when the browser refuses to keep it. */
export function writeSkills(sessionId: string, list: string[]): string[] | null {
  const ids = validIds(list);
  return store.setJson(skillsKey(sessionId), ids) ? ids : null;
}

function validIds(list: unknown[]): string[] {
  const ids = list.map((id) => String(id).trim()).filter((id) => SKILL_ID.test(id));
  return [...new Set(ids)].slice(0, SKILLS_MAX);
}

export function clearSkills(sessionId: string): void {
  store.remove(skillsKey(sessionId));
}

/** The session got another name: the choice that the composer shows goes along. */
export function migrateSkills(from: string, to: string): void {
  if (S.chosen.skills) writeSkills(to, S.chosen.skills);
  else clearSkills(to);
  clearSkills(from);
}

/** What the next turn brings along. */
export function selectedSkills(): string[] {
  return S.chosen.skills ?? defaultSkillsOf(S.chosen.mode);
}

/** What a turn asks for. */
export function skillsPayload(): { skills?: string[] } {
  const { skills } = S.chosen;
  return skills ? { skills } : {};
}

let catalog: SkillInfo[] = [];
let asking: Promise<SkillInfo[]> | undefined;

export function setSkillCatalog(list: Partial<SkillSummary>[]): void {
  catalog = list.flatMap(({ id, title, summary }) => (id ? [{ id, title: title || id, summary: summary || '' }] : []));
}

/** Asks once; a failed answer is forgotten, so that the next opening asks again. */
export function fetchSkillCatalog(): Promise<SkillInfo[]> {
  asking ??= skillList().then((reply) => {
    if (reply.ok) setSkillCatalog(reply.data.skills ?? []);
    else asking = undefined;
    return catalog;
  });
  return asking;
}

let panel: Popup | undefined;

export function initSkillsUi(): void {
  const [wrap, button, box] = [$('skillsWrap'), $('skillsBtn'), $('skillsPanel')];
  if (!wrap || !button || !box) return;
  button.addEventListener('click', async () => {
    draw();
    await fetchSkillCatalog();
    draw();
  });
  panel = popup(wrap, button, box);
  $('skillsReset')?.addEventListener('click', () => {
    clearSkills(S.sessionId);
    S.chosen.skills = null;
    draw();
  });
}

/** Follows a change of the session or of its reply mode. */
export function syncSkillsUi(): void {
  panel?.close();
  paintLabel();
}

/** The button tells how many skills the next turn brings along. */
function paintLabel(): void {
  const label = $('skillsLabel');
  if (!label) return;
  const count = selectedSkills().length;
  label.textContent = count ? `技能 ${count}` : '技能';
  label.title = S.chosen.skills ? '本会话已自定义技能（下一轮生效）' : '跟随回复模式默认技能';
}

function draw(): void {
  paintLabel();
  const inForce = selectedSkills();
  const rows = repeat(
    catalog,
    ({ id }) => id,
    (skill) => row(skill, inForce.includes(skill.id)),
  );
  const none = html`<p class="hint">还没有可用技能（packages/runtime/persona/skills/*.md）</p>`;
  const list = $('skillsListBox');
  if (list) render(catalog.length ? rows : none, list);
  const hint = $('skillsHint');
  if (hint) hint.textContent = hintText();
}

function hintText(): string {
  if (S.chosen.skills) return '已自定义（空 = 本会话不带技能）';
  const defaults = defaultSkillsOf(S.chosen.mode).join('、');
  return `跟随回复模式默认${defaults && `（${defaults}）`}`;
}

function row({ id, title, summary }: SkillInfo, checked: boolean): unknown {
  return html`<label>
    <input type="checkbox" value=${id} .checked=${checked} @change=${chooseTicked} />
    <span>${title}<span class="picker-note" title=${summary}>${summary}</span></span>
  </label>`;
}

function chooseTicked(): void {
  const ticked = document.querySelectorAll<HTMLInputElement>('#skillsListBox input:checked');
  writeSkills(
    S.sessionId,
    [...ticked].map(({ value }) => value),
  );
  S.chosen.skills = readSkills(S.sessionId);
  draw();
}
