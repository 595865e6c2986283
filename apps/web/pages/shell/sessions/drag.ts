import { $ } from '../../client/index.ts';
import { paintSessions } from './list-state.ts';
import { moveSessionToFolder } from './move.ts';

/** The session being dragged, and what it would fall into: a folder's id, empty for the root, null for nothing. */
export const dragged = { session: '', over: null as string | null };

export const dragHandlers = {
  start(event: DragEvent, id: string): void {
    dragged.session = id;
    event.dataTransfer?.setData('text/plain', id);
    if (event.dataTransfer) event.dataTransfer.effectAllowed = 'move';
    paintSessions(); // with the next frame: the picture under the pointer is taken of the row as it was
  },
  end(): void {
    dragged.session = '';
    aim(null);
  },
};

export function bindDrop(): void {
  const target = $('sessionList');
  target.addEventListener('dragover', (event) => {
    if (!dragged.session) return;
    event.preventDefault();
    aim(folderUnder(event));
  });
  target.addEventListener('dragleave', (event) => {
    if (!target.contains(event.relatedTarget as Node | null)) aim(null);
  });
  target.addEventListener('drop', (event) => {
    if (!dragged.session) return;
    event.preventDefault();
    void moveSessionToFolder(dragged.session, folderUnder(event));
  });
}

function aim(over: string | null): void {
  if (dragged.over === over && over !== null) return;
  dragged.over = over;
  paintSessions();
}

function folderUnder(event: DragEvent): string {
  return (event.target as Element).closest<HTMLElement>('[data-folder]')?.dataset.folder ?? '';
}
