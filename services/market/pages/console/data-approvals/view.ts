import { pageState, type View } from '#kit';
import { known } from '../known.ts';

export function dataApprovals(): View {
  return {
    id: 'data',
    label: '数据审批',
    count: () => known.waiting.data,
    draw: () => pageState({ state: 'empty', text: '数据审批' }),
  };
}
