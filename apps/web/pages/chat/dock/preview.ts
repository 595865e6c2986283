import { html, type TemplateResult } from 'lit';
import { type Layer, layer } from '#kit';
import { appFrame } from '../../cards/app-frame.ts';
import { displayName } from '../../cards/app-words.ts';
import { appFileUrl } from '../../data/apps/apps.ts';
import { $ } from '../messages/index.ts';
import { dock } from './dock-state.ts';
import { uncoverChat } from './panel.ts';

/** The window that an app believes to have. */
const NARROW_W = 1280;
const NARROW_H = 820;
const LEAST = 160;
const BORDERS = 2;

/** How an app is shown in a box of this inner width. */
function fitOf(width: number): { scale: number; height: number } {
  const scale = Math.min(1, Math.max(LEAST, width - 2) / NARROW_W);
  return { scale, height: Math.max(LEAST, Math.round(NARROW_H * scale)) };
}

/** Empty while there is nothing to show. */
function previewUrl(): string {
  const { app, rev, supportsRevs, awaitsRevision } = dock;
  return app?.entry && !awaitsRevision ? appFileUrl(app.name, app.entry, supportsRevs ? rev : 0) : '';
}

export function previewHtml(): TemplateResult {
  const address = previewUrl();
  return html`<div class="preview" data-mode=${dock.mode}>
    ${address ? appFrame(address, '应用预览') : emptyHtml()}
  </div>`;
}

function emptyHtml(): TemplateResult {
  return html`<div class="preview-empty">
    <b>${emptyTitle()}</b>
    <p>在本会话里让我做一个应用，交付物会出现在这里</p>
    <button type="button" class="small" @click=${goToChat}>去对话</button>
  </div>`;
}

function emptyTitle(): string {
  if (!dock.app) return '暂无预览';
  return dock.app.entry ? '加载预览…' : '这个应用没有入口文件（缺 index.html）';
}

function goToChat(): void {
  uncoverChat();
  $('input')?.focus();
}

/** Keeps the preview as large as its box allows, whatever changes the box. */
export function keepFit(pane: HTMLElement): void {
  new ResizeObserver(([size]) => {
    const { scale, height } = fitOf(size!.contentRect.width - BORDERS);
    pane.style.setProperty('--preview-scale', String(scale));
    pane.style.setProperty('--preview-height', `${height}px`);
  }).observe(pane);
}

/** Shows the app over the whole window. */
export function openFull(): void {
  const address = previewUrl();
  if (!dock.app || !address) return;
  const title = `${displayName(dock.app)} · v${dock.supportsRevs ? dock.rev : 0}`;
  const view: Layer = layer({
    label: '全屏预览',
    class: 'full-preview',
    content: () => html`<header>
        <h2 class="grow cut">${title}</h2>
        <button type="button" class="small" @click=${() => view.close()}>关闭（Esc）</button>
      </header>
      ${appFrame(address, '全屏预览')}`,
  });
}
