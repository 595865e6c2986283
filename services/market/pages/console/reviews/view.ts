import { pageState, type View } from '#kit';
import { known } from '../known.ts';

export function reviews(): View {
  return {
    id: 'reviews',
    label: '审核中心',
    count: () => known.waiting.reviews,
    draw: () => pageState({ state: 'empty', text: '审核中心' }),
  };
}
