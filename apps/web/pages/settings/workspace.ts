/*
 * Shows the chosen workspace folder and the first of its files, and saves another choice.
 * `loadWorkspace` reads the path and the files, at the start and again after a save, so the list
 * belongs to the folder just chosen.
 */
import { html } from 'lit';
import type { WorkspaceEntry } from '#contracts/sessions';
import { mount, whileBusy } from '#kit';
import { $, failed, say, showDamage } from '../client/index.ts';
import { chooseWorkspace, workspaceChoice, workspaceFiles } from '../data/client/workspace.ts';

const SHOWN = 12;

const state = { files: undefined as WorkspaceEntry[] | undefined, fault: '' };
let redraw = () => {};

export function startWorkspace(): void {
  redraw = mount($('wsFiles'), draw);
  $('wsSave').addEventListener('click', whileBusy(save));
  void loadWorkspace();
}

export async function loadWorkspace(): Promise<void> {
  // Both are asked at once and judged separately: the path is still filled in when the files
  // cannot be read, and the other way round.
  const [choice, files] = await Promise.all([workspaceChoice(), workspaceFiles()]);
  if (choice.ok) {
    $<HTMLInputElement>('wsPath').value = choice.data.path;
    showDamage('wsDamage', choice.data.damage);
  }
  // A failed read keeps the former entries, but `draw` shows the fault in their place until a read
  // succeeds.
  state.files = files.ok ? files.data.entries : state.files;
  state.fault = files.ok ? '' : failed('读取', files);
  redraw();
}

async function save(): Promise<void> {
  const reply = await chooseWorkspace($<HTMLInputElement>('wsPath').value.trim());
  // On failure the input keeps what was typed, since only `loadWorkspace` writes to it.
  if (!reply.ok) return say('wsMsg', failed('保存', reply), 'bad');
  say('wsMsg', '已保存', 'ok');
  await loadWorkspace();
}

function draw() {
  if (state.fault) return html`<p class="said bad">${state.fault}</p>`;
  if (!state.files) return html`<p class="hint">加载中…</p>`;
  if (!state.files.length) return html`<p class="hint">（空目录）</p>`;
  // Of 30 entries the first 12 are listed, in the order of the reply.
  return html`<ul class="files">
    ${state.files.slice(0, SHOWN).map(({ name, dir }) => html`<li class="cut" title=${name}>${dir ? '📁' : '📄'} ${name}</li>`)}
  </ul>`;
}
