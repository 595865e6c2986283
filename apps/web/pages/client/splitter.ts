interface SplitterOptions {
  /** Width of the column beside the splitter: at first, and after a double click. */
  width: number;
  usual: number;
  least: number;
  /** The widest that the user can ask for. */
  most(): number;
  /** What the window has room for now. The width asked for comes back when there is room again. */
  room(): number;
  /** The width that a drag to `x` asks for. */
  widthAt(x: number, start: { x: number; width: number }): number;
  /** What the right arrow key adds; the left one takes it away. */
  step: number;
  paint(width: number): void;
  keep(width: number): void;
}

/** Lets the border beside a column be dragged, moved with the arrow keys, and set back by a double click. */
export function splitter(element: HTMLElement, options: SplitterOptions): void {
  const { usual, least, most, step } = options;
  let wanted = options.width;
  const painted = () => Math.max(least, Math.min(wanted, options.room()));
  const paint = () => {
    options.paint(painted());
    element.ariaValueNow = String(painted());
  };
  const show = (width: number) => {
    wanted = width;
    paint();
  };
  const keep = () => options.keep(wanted);
  const within = (width: number) => Math.max(least, Math.min(Math.round(width), most()));

  paint();
  window.addEventListener('resize', paint);
  element.addEventListener('dblclick', () => {
    show(usual);
    keep();
  });
  element.addEventListener('keydown', ({ key }) => {
    const added = { ArrowLeft: -step, ArrowRight: step }[key];
    if (!added) return;
    show(within(painted() + added));
    keep();
  });
  element.addEventListener('pointerdown', (event) => {
    if (event.button !== 0) return;
    const start = { x: event.clientX, width: painted() };
    const before = wanted;
    drag(element, event.pointerId, {
      move: (x) => show(within(options.widthAt(x, start))),
      end: (stay) => (stay ? keep() : show(before)),
    });
  });
}

interface Drag {
  move(x: number): void;
  /** `stay`: the user let go; else the drag was cancelled. */
  end(stay: boolean): void;
}

function drag(element: HTMLElement, pointerId: number, { move, end }: Drag): void {
  const over = new AbortController();
  const { signal } = over;
  const stop = (stay: boolean) => {
    over.abort();
    document.body.classList.remove('resizing');
    end(stay);
  };
  document.body.classList.add('resizing'); // a frame in the page must not swallow the pointer
  element.setPointerCapture(pointerId);
  element.addEventListener('pointermove', ({ clientX }) => move(clientX), { signal });
  element.addEventListener('pointerup', () => stop(true), { signal });
  element.addEventListener('pointercancel', () => stop(false), { signal });
  window.addEventListener('blur', () => stop(true), { signal });
  window.addEventListener('keydown', ({ key }) => key === 'Escape' && stop(false), { signal });
}
