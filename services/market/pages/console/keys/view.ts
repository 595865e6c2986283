import { pageState, type View } from '#kit';
import { known } from '../known.ts';

export function keys(): View {
  return {
    id: 'keys',
    label: '应用 KEY',
    count: () => known.waiting.keys,
    draw: () => pageState({ state: 'empty', text: '应用 KEY' }),
  };
}
