import { t } from '../kit/index.ts';
import { $ } from './dom.ts';
import { go, shown } from './navigate.ts';
import { isView, VIEWS } from './views.ts';

/** A page that is not there yet, or a service that is not set up, answers with bare text: say it in the client's own way. */
export function watchContentFrame(): void {
  const frame = $<HTMLIFrameElement>('frame');
  frame.addEventListener('load', () => {
    const answer = documentOf(frame);
    const missing = answer !== null && answer.contentType !== 'text/html';
    $('frameNote').hidden = !missing;
    if (!missing) return;
    $('frameNoteText').textContent = reason(answer.body?.textContent ?? '');
  });
  $('frameNoteBack').addEventListener('click', () => go('chat'));
}

/** Null for a page of another origin, which nobody here can read. */
function documentOf(frame: HTMLIFrameElement): Document | null {
  try {
    return frame.contentDocument;
  } catch {
    return null;
  }
}

function reason(answer: string): string {
  if (shown.loaded === 'market') {
    const unset = answer.includes('bad upstream url');
    return t(unset ? '还没有设置应用市场的地址。可以在「设置」里填写。' : '应用市场现在连不上，稍后再试。');
  }
  const title = isView(shown.loaded) ? t(VIEWS[shown.loaded].title) : '';
  return `${title ? `「${title}」` : ''}${t('这个页面还没有开放，会随以后的版本提供。')}`;
}
