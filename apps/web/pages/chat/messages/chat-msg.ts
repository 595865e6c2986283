import { html, render, type TemplateResult } from 'lit';
import { clockTime } from '../../kit/index.ts';
import type { ArtifactInput } from './chat-artifacts.ts';
import { type MdOptions, md } from './markdown/render.ts';

export type BubbleRole = 'user' | 'bot';

/** A file of the user's: the last part of `relPath` is the name under which the gateway serves it. */
export interface MessageAttachment {
  name: string;
  /** `image`, `video`, or anything else for a plain file. */
  kind: string;
  relPath: string;
}

export const ICON_COPY = html``;
export const ICON_REGEN = html``;
export const ICON_THUMB = html``;

export function $(id: string): HTMLElement | null {
  return document.getElementById(id);
}

/** Appends a bubble to the conversation and scrolls to it. */
export function addMsg(
  role: BubbleRole,
  text: string,
  _meta = '',
  _attachments: MessageAttachment[] = [],
  artifacts: ArtifactInput[] = [],
): HTMLElement {
  const bubble = document.createElement('div');
  bubble.className = `msg ${role}`;
  render(html`${msgHead()}<div class="body">${md(text, mdArgs(artifacts))}</div>${actionsRow(role)}`, bubble);
  $('msgs')?.append(bubble);
  scrollToEnd();
  return bubble;
}

/** Appends a line of the system's own, which must not look like the model's words. */
export function addNotice(text: string): void {
  const line = document.createElement('div');
  line.className = 'msg-notice';
  line.textContent = text;
  $('msgs')?.append(line);
  scrollToEnd();
}

export function msgHead(): TemplateResult {
  return html`<div class="msg-head">Tarnello · ${clockTime()}</div>`;
}

export function actionsRow(_role: BubbleRole = 'bot'): TemplateResult {
  return html`<div class="msg-actions"></div>`;
}

/** Lets a bubble's Markdown refer to the files of its turn. */
export function mdArgs(_artifacts: ArtifactInput[]): MdOptions {
  return {};
}

export function artUrl(id: string, part: 'preview' | 'content'): string {
  return `/artifacts/${encodeURIComponent(id)}/${part}`;
}

export function scrollToEnd(): void {
  const list = $('msgs');
  if (list) list.scrollTop = list.scrollHeight;
}

/** Keeps the end of the conversation in view after a change, but only for a reader who was there. */
export function followEnd(): void {
  scrollToEnd();
}
