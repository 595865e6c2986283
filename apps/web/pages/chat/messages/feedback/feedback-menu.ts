/*
 * Asks for the reason of a dislike in a small dialog beside the button. `openDislikeMenu` keeps
 * the choice and the sending state in its closure and redraws by lit, while the module's `menu`
 * holds what `closeMenu` needs: the element, and the controller whose signal takes the document's
 * listeners away.
 */
import { html, render } from 'lit';
import { toast } from '#kit';
import { refocus } from '../../controls/refocus.ts';
import { FB_NOTE_MAX, FB_REASONS } from './feedback-payload.ts';

/**
 * Pixels that the placement reckons with; the menu itself is not measured.
 */
const WIDTH = 260;
const ROOM_BELOW = 220;
const EDGE = 8;

/** The open menu; there is one at most. */
let menu: { element: HTMLElement; ended: AbortController } | undefined;

/** Asks what was wrong with an answer. `submit` gives whether it went through, which closes the menu. */
export function openDislikeMenu(button: HTMLElement, submit: (reason: string, note: string) => Promise<boolean>): void {
  closeMenu();
  const element = document.createElement('div');
  const ended = new AbortController();
  menu = { element, ended };
  element.className = 'feedback-menu';
  element.role = 'dialog';
  element.ariaLabel = '这条回答哪里不好';
  let chosen = '';
  let sending = false;
  const send = async () => {
    // A second press while the first is on its way does nothing.
    if (sending) return;
    if (!chosen) return toast('请先选择一个原因');
    sending = true;
    // The note is read from the field at this moment. The template does not bind its value, so
    // choosing a reason redraws the menu without losing what was typed.
    const sent = await submit(chosen, element.querySelector('textarea')!.value);
    sending = false;
    // A refusal leaves the menu open with its reason and note. During the wait this menu may have
    // given way to another, which must not be closed in its place.
    if (sent && menu?.element === element) closeMenu(button);
  };
  const choose = (reason: string) => {
    chosen = reason;
    draw();
  };
  const draw = () =>
    render(
      menuHtml(chosen, choose, send, () => closeMenu(button)),
      element,
    );
  draw();
  document.body.append(element);
  positionMenu(element, button);
  // Only an element that is in the document can take the focus, hence after `append`.
  element.querySelector('textarea')?.focus();
  listen(element, button, ended.signal);
}

/** `back` gets the focus, where the menu had it. */
export function closeMenu(back?: HTMLElement): void {
  // Asked before the removal, since an element that is taken out of the document loses the focus.
  const held = menu?.element.contains(document.activeElement);
  menu?.ended.abort();
  menu?.element.remove();
  menu = undefined;
  if (!held) return;
  back?.focus();
  refocus(); // a button that has done its work takes no focus
}

function listen(element: HTMLElement, button: HTMLElement, signal: AbortSignal): void {
  const leave = ({ target }: Event) => {
    // A click on a dislike button is left to that button's own handler, which opens the menu anew.
    // A click elsewhere closes it without moving the focus back.
    const outside = target instanceof Element && !element.contains(target) && !target.closest('.msg-dislike');
    if (outside) closeMenu();
  };
  const press = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation(); // one press closes one thing
    closeMenu(button);
  };
  // In the capture phase these run before handlers further down, which could stop the event.
  document.addEventListener('click', leave, { signal, capture: true });
  document.addEventListener('keydown', press, { signal, capture: true });
}

function positionMenu(element: HTMLElement, button: HTMLElement): void {
  const { left, bottom } = button.getBoundingClientRect();
  // Keeps the menu in the window: at a width of 1000, a button at 900 gives min(900, 732) = 732.
  // In a window too narrow for the menu the left edge wins, at 8.
  element.style.left = `${Math.max(EDGE, Math.min(Math.round(left), innerWidth - WIDTH - EDGE))}px`;
  element.style.top = `${Math.max(EDGE, Math.min(Math.round(bottom + 6), innerHeight - ROOM_BELOW))}px`;
}

function menuHtml(chosen: string, choose: (reason: string) => void, send: () => void, cancel: () => void) {
  return html`<h2>这条回答哪里不好？</h2>
    <div class="feedback-reasons">
      ${FB_REASONS.map(
        (reason) => html`<button
          type="button"
          class="small"
          aria-pressed=${reason === chosen}
          @click=${() => choose(reason)}
        >${reason}</button>`,
      )}
    </div>
    <textarea
      rows="2"
      maxlength=${FB_NOTE_MAX}
      placeholder="补充说明（可选，500 字以内）"
      aria-label="补充说明（可选）"
    ></textarea>
    <div class="feedback-foot">
      <button type="button" class="small" @click=${cancel}>取消</button>
      <button type="button" class="small primary" @click=${send}>提交</button>
    </div>`;
}
