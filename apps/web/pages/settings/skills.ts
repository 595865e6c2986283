/*
 * Lists the skills as foldable entries and fetches the text of each one when it is first opened.
 * `loadSkills` fills the list, `open` fills `texts`, and both redraw from the shared `state`.
 */
import { html } from 'lit';
import type { SkillSummary } from '#contracts/settings';
import { facts, mount, pageState } from '#kit';
import { $, failed } from '../client/index.ts';
import { skillList, skillText } from '../data/client/skills.ts';

const state = {
  skills: undefined as SkillSummary[] | undefined,
  fault: '',
  /** What an opened skill says, or why it says nothing. */
  texts: new Map<string, string>(),
};
let redraw = () => {};

export function startSkills(): void {
  redraw = mount($('skillsList'), draw);
  void loadSkills();
}

async function loadSkills(): Promise<void> {
  // Cleared and drawn before the request, so that a retry takes the old fault off the page while
  // it waits.
  state.fault = '';
  redraw();
  const reply = await skillList();
  if (reply.ok) state.skills = reply.data.skills;
  else state.fault = failed('读取', reply);
  redraw();
}

async function open(event: Event, id: string): Promise<void> {
  // `toggle` also fires on closing, when there is nothing to fetch. An id already in `texts` is
  // not asked for again.
  if (!(event.currentTarget as HTMLDetailsElement).open || state.texts.has(id)) return;
  // Set before the wait, so that closing and opening again during the request does not send a
  // second one.
  state.texts.set(id, '展开后加载原文…');
  const reply = await skillText(id);
  const fault = reply.data?.error ? `读取失败：${reply.data.error}` : failed('读取', reply);
  // An empty text counts as a failure too, so the entry shows a reason instead of a blank box.
  state.texts.set(id, reply.data?.text || fault);
  redraw();
}

function draw() {
  if (state.fault) return pageState({ state: 'failed', text: state.fault, act: loadSkills });
  if (!state.skills) return facts([['技能', '加载中…']]);
  if (!state.skills.length) return facts([['技能', '还没有技能文件（packages/runtime/persona/skills/*.md）']]);
  return state.skills.map(
    ({ id, title, summary }) => html`<details class="skill" @toggle=${(event: Event) => open(event, id)}>
      <summary><b>${title || id}</b> <span class="hint">${summary}</span></summary>
      <pre>${state.texts.get(id) ?? '展开后加载原文…'}</pre>
    </details>`,
  );
}
