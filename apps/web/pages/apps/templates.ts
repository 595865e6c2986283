/*
 * Draws a row of template buttons with a name field, and makes an app from the template that is
 * pressed. All that is drawn comes from one module-level object; loadTemplates and tell change it
 * and then call redraw, which does nothing until startTemplates has mounted the view. A creation
 * that works empties the field, loads the list with the new app and leads to its draft. One that
 * fails leaves the typed name and shows the fault, with a button for another name if one was
 * suggested.
 */
import { html, type TemplateResult } from 'lit';
import type { AppTemplate } from '#contracts/app-work';
import { mount, twoDigits, whileBusy } from '#kit';
import { $ } from '../client/index.ts';
import { appTemplates, createApp } from '../data/apps/apps.ts';
import { loadWith, loadWithUpdates } from './list.ts';
import { showDraft } from './zones.ts';

/**
 * While `all` is undefined neither chips nor the hint are drawn; only an empty list says that
 * there are no templates.
 */
const templates = {
  all: undefined as AppTemplate[] | undefined,
  /** Why nothing was made, and under which name it would go. */
  fault: '',
  suggestion: '',
  tried: '',
};
let redraw = () => {};

export function startTemplates(): void {
  redraw = mount($('templates'), draw);
}

export async function loadTemplates(): Promise<void> {
  const { data } = await appTemplates();
  // A failed read keeps the list from before. With none before it the list becomes empty, which
  // completeTemplates takes as the sign to ask again.
  templates.all = data?.templates ?? templates.all ?? [];
  redraw();
}

/** Reads what a gateway that was away did not say. */
export function completeTemplates(): void {
  if (templates.all?.length === 0) void loadTemplates();
}

function draw(): TemplateResult {
  const { all, fault, suggestion, tried } = templates;
  return html`
    ${all?.map(chip)} ${all?.length === 0 ? html`<span class="hint">没有内置模板</span>` : ''}
    <input id="newName" aria-label="新应用目录名" placeholder="新应用目录名（留空自动）" autocomplete="off" spellcheck="false">
    <span role="alert" class="fault">${fault}</span>
    ${
      suggestion
        ? html`<button type="button" class="small" @click=${whileBusy(() => useSuggestion(tried, suggestion))}>用建议名「${suggestion}」</button>`
        : ''
    }
  `;
}

function chip({ key, name, description }: AppTemplate): TemplateResult {
  return html`<button type="button" class="small" title=${String(description ?? '')}
    @click=${whileBusy(() => createFromTemplate(key))}>＋ ${String(name || key)}</button>`;
}

const nameField = () => $<HTMLInputElement>('newName');

function useSuggestion(key: string, name: string): Promise<void> {
  nameField().value = name;
  return createFromTemplate(key);
}

async function createFromTemplate(key: string): Promise<void> {
  const name = nameField().value.trim() || autoName(key);
  tell('');
  const reply = await createApp(key, name);
  if (!reply.ok) {
    // Either sign is enough, and only a taken name passes a suggestion on to the button.
    const isTaken = reply.body?.reason === 'app_id_taken' || reply.status === 409;
    const usual = isTaken ? '应用 ID 已被占用，请换一个。' : `创建失败（HTTP ${reply.status}）`;
    return tell((reply.status && reply.message) || usual, isTaken ? String(reply.body?.suggestion ?? '') : '', key);
  }
  nameField().value = '';
  const made = reply.data?.name ?? name;
  await loadWithUpdates(() => loadWith(made));
  requestAnimationFrame(() => showDraft(made)); // drawn by now
}

function tell(fault: string, suggestion = '', tried = ''): void {
  // The defaults wipe the suggestion too, so tell('') clears all that the last attempt left.
  Object.assign(templates, { fault, suggestion, tried });
  redraw();
}

/** Such as `pump-card-02030905`, after the local time. */
export function autoName(key: string, at = new Date()): string {
  // Months count from 0, hence the + 1. There are no seconds, so within one minute a template
  // gives the same name.
  return `${key}-${[at.getMonth() + 1, at.getDate(), at.getHours(), at.getMinutes()].map(twoDigits).join('')}`;
}
