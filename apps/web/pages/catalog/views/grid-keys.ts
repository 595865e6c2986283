const STEPS: Record<string, [rows: number, columns: number]> = {
  ArrowUp: [-1, 0],
  ArrowDown: [1, 0],
  ArrowLeft: [0, -1],
  ArrowRight: [0, 1],
};

/** Lets the arrow keys move between the places of a grid, and Enter or the space bar open one. */
export function moveInGrid(event: KeyboardEvent): void {
  const place = (event.target as Element).closest<HTMLElement>('[data-row]');
  const grid = event.currentTarget as HTMLElement;
  if (!place) return;
  const step = STEPS[event.key];
  if (event.key === 'Enter' || event.key === ' ') place.click();
  else if (!step) return;
  event.preventDefault();
  if (!step) return;
  const row = Number(place.dataset.row) + step[0];
  const column = Number(place.dataset.column) + step[1];
  const next = grid.querySelector<HTMLElement>(`[data-row="${row}"][data-column="${column}"]`);
  if (!next) return;
  place.tabIndex = -1;
  next.tabIndex = 0;
  next.focus();
}
