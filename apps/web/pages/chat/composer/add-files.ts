import { popup } from '../controls/popup.ts';
import { $ } from '../messages/index.ts';
import { addFiles } from './chat-attach.ts';
import { exportSession } from './chat-commands.ts';

/** The ways in which files come to the composer: chosen in its menu, pasted, or dropped. */
export function initAddMenu(): void {
  const [wrap, button, menu] = [$('addWrap'), $('addBtn'), $('addMenu')];
  const picker = $('fileInput') as HTMLInputElement | null;
  if (wrap && button && menu && picker) {
    const shown = popup(wrap, button, menu);
    $('addFile')?.addEventListener('click', () => {
      shown.close();
      picker.click();
    });
    $('addExport')?.addEventListener('click', () => {
      shown.close();
      void exportSession();
    });
    picker.addEventListener('change', () => {
      addFiles(picker.files ?? []);
      picker.value = ''; // so that the same file can be chosen again
    });
  }
  document.addEventListener('paste', (event) => {
    const files = [...(event.clipboardData?.files ?? [])];
    if (files.length === 0) return;
    event.preventDefault();
    addFiles(files);
  });
  acceptDrops();
}

/** Files are taken wherever they fall: one that missed the composer would otherwise replace the page. */
function acceptDrops(): void {
  const mark = (over: boolean) => $('composerBox')?.classList.toggle('drag-over', over);
  const holdsFiles = ({ dataTransfer }: DragEvent) => dataTransfer?.types.includes('Files') === true;
  window.addEventListener('dragover', (event) => {
    if (!holdsFiles(event)) return;
    event.preventDefault();
    mark(true);
  });
  window.addEventListener('dragleave', ({ relatedTarget }) => relatedTarget || mark(false));
  window.addEventListener('drop', (event) => {
    if (!holdsFiles(event)) return;
    event.preventDefault();
    mark(false);
    addFiles(event.dataTransfer?.files ?? []);
  });
}
