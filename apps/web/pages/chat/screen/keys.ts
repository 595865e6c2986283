import { type ShellMessage, tellShell } from '#kit';
import { commandOf } from '../../client/index.ts';
import { S } from '../chat-state.ts';
import { $ } from '../messages/index.ts';
import { applyMode, closeModeMenu, REPLY_MODES } from '../modes/chat-modes.ts';
import { send } from '../turns/composer.ts';

/** The frame page cannot hear keys that are pressed in here, so its shortcuts are passed on. */
export function bindKeys(): void {
  $('input')?.addEventListener('keydown', (event) => {
    // `isComposing` covers an input method that uses Enter to take a word; 229 is what older ones send.
    if (event.key !== 'Enter' || event.shiftKey || event.isComposing || event.keyCode === 229) return;
    event.preventDefault();
    send();
  });
  document.addEventListener('keydown', (event) => {
    const mode = modeOf(event);
    if (mode) {
      event.preventDefault();
      applyMode(S.sessionId, mode.id);
      closeModeMenu();
      return;
    }
    const message = shortcut(event);
    if (!message) return;
    event.preventDefault();
    tellShell(message);
  });
}

/** By the key's place: with Alt held, some keyboards write another character there. */
function modeOf({ code, altKey, ctrlKey, metaKey }: KeyboardEvent): (typeof REPLY_MODES)[number] | undefined {
  const digit = altKey && !ctrlKey && !metaKey && /^Digit(\d)$/.exec(code)?.[1];
  return digit ? REPLY_MODES[Number(digit) - 1] : undefined;
}

function shortcut(event: KeyboardEvent): ShellMessage | undefined {
  return event.key === '?' && !isTyping(event.target) ? { type: 'davudov:shortcuts' } : commandOf(event);
}

function isTyping(target: EventTarget | null): boolean {
  return target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea, select'));
}
