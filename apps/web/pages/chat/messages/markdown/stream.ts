import { render } from 'lit';
import { type MdOptions, md } from './render.ts';

export interface MdStream {
  /** Takes the whole text so far. It is drawn with the next frame, finished paragraphs only once. */
  show(text: string): void;
  /** Other artifacts can be referred to from now on. */
  refer(options: MdOptions): void;
  /** Draws at once what is left; nothing changes afterwards. */
  finish(): void;
}

/** Draws a text that grows, into an element of its own. `drawn` is called after each redraw. */
export function streamMd(body: HTMLElement, options: MdOptions = {}, drawn: () => void = () => {}): MdStream {
  let shown = '';
  const draw = () => {
    render(md(shown, options), body);
    drawn();
  };
  return {
    show(text) {
      shown = text;
      draw();
    },
    refer(next) {
      options = next;
      draw();
    },
    finish: draw,
  };
}
