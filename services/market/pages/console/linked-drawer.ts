import { drawer, type Layer, noteInAddress, readAddress, type SheetOptions } from '#kit';

let open: Layer | undefined;
let openId = '';

/**
 * A drawer that the address names while it is open, so that it can be linked and outlives a reload:
 * `#/users?drawer=u-1`. A view opens it in its `enter`, when the address names one. It is drawn again with the view.
 */
export function linkedDrawer(name: string, id: string, options: SheetOptions): Layer {
  const [place] = readAddress().path;
  const whole = `${place}/${name}/${id}`;
  if (open?.open && openId === whole) return open; // it has waited below the log-in
  openId = whole;
  noteInAddress({ [name]: id });
  open = drawer({
    ...options,
    onClose() {
      const { path, query } = readAddress();
      // Whoever went elsewhere meanwhile may have the same name in the new address.
      if (path[0] === place && query.get(name) === id) noteInAddress({ [name]: null });
      options.onClose?.();
    },
  });
  return open;
}

export const redrawDrawer = () => open?.update();
