import { type ShellMessage, tellShell } from '#kit';
import { $ } from '../messages/index.ts';
import { send } from '../turns/chat-composer.ts';

const VIEWS = ['chat', 'mydata', 'env', 'market', 'selfcheck', 'settings', 'model'];

/** The frame page cannot hear keys that are pressed in here, so its shortcuts are passed on. */
export function bindKeys(): void {
  $('input')?.addEventListener('keydown', (event) => {
    // `isComposing` covers an input method that uses Enter to take a word; 229 is what older ones send.
    if (event.key !== 'Enter' || event.shiftKey || event.isComposing || event.keyCode === 229) return;
    event.preventDefault();
    send();
  });
  document.addEventListener('keydown', (event) => {
    const message = shortcut(event);
    if (!message) return;
    event.preventDefault();
    tellShell(message);
  });
}

function shortcut(event: KeyboardEvent): ShellMessage | undefined {
  const { key } = event;
  if (key === '?' && !isTyping(event.target)) return { type: 'davudov:shortcuts' };
  if (!(event.ctrlKey || event.metaKey) || event.shiftKey || event.altKey) return undefined;
  if (key.toLowerCase() === 'k') return { type: 'davudov:palette' };
  if (key.toLowerCase() === 'n') return { type: 'davudov:new-session' };
  const view = /^[1-7]$/.test(key) ? VIEWS[Number(key) - 1] : undefined;
  return view ? { type: 'davudov:goto', view } : undefined;
}

function isTyping(target: EventTarget | null): boolean {
  return target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea, select'));
}
