import { pageState, type View } from '#kit';
import { known } from '../known.ts';

export function developers(): View {
  return {
    id: 'devs',
    label: '开发者管理',
    count: () => known.waiting.devs,
    draw: () => pageState({ state: 'empty', text: '开发者管理' }),
  };
}
