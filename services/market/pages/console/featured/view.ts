import { pageState, type View } from '#kit';

export function featured(): View {
  return { id: 'featured', label: '运营位', draw: () => pageState({ state: 'empty', text: '运营位' }) };
}
