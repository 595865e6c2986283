/** Lets arrow keys lead through a list of buttons of which one is chosen. `now`: its position. */
export function moveChoice(event: KeyboardEvent, now: number, pick: (index: number) => void): void {
  const buttons = (event.currentTarget as HTMLElement).querySelectorAll('button');
  const last = buttons.length - 1;
  const next = { ArrowDown: Math.min(now + 1, last), ArrowUp: Math.max(now - 1, 0), Home: 0, End: last }[event.key];
  if (next === undefined) return;
  event.preventDefault();
  pick(next);
  buttons[next]?.focus();
}
