/** The views in the order of Ctrl+1 … Ctrl+7. */
export const PAGE_ORDER: readonly string[] = ['chat', 'mydata', 'env', 'market', 'selfcheck', 'settings', 'model'];

type Command = { type: 'davudov:palette' | 'davudov:new-session' } | { type: 'davudov:goto'; view: string };

/** What a key with Ctrl or Cmd asks of the frame page, wherever it is pressed: the message that a page inside it sends. */
export function commandOf({ key, ctrlKey, metaKey, shiftKey, altKey }: KeyboardEvent): Command | undefined {
  if (!(ctrlKey || metaKey) || shiftKey || altKey) return undefined;
  if (key.toLowerCase() === 'k') return { type: 'davudov:palette' };
  if (key.toLowerCase() === 'n') return { type: 'davudov:new-session' };
  const view = PAGE_ORDER[Number(key) - 1];
  return view ? { type: 'davudov:goto', view } : undefined;
}
