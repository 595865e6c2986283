import { pageState, type View } from '#kit';

export function catalog(): View {
  return { id: 'catalog', label: '分类与标签', draw: () => pageState({ state: 'empty', text: '分类与标签' }) };
}
