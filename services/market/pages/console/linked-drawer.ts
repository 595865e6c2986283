import { drawer, type Layer, noteInAddress, readAddress, type SheetOptions } from '#kit';

/**
 * A drawer that the address names while it is open, so that it can be linked and outlives a reload:
 * `#/users?drawer=u-1`. Open it from the view's `enter` when the address names one.
 *
 *     const { query } = address;
 *     if (query.get('drawer')) openAccount(query.get('drawer')!);
 */
export function linkedDrawer(name: string, id: string, options: SheetOptions): Layer {
  const [place] = readAddress().path;
  noteInAddress({ [name]: id });
  return drawer({
    ...options,
    onClose() {
      const { path, query } = readAddress();
      // Whoever went elsewhere meanwhile may have the same name in the new address.
      if (path[0] === place && query.get(name) === id) noteInAddress({ [name]: null });
      options.onClose?.();
    },
  });
}
