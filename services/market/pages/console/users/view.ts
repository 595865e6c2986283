import { pageState, type View } from '#kit';
import { known } from '../known.ts';

export function users(): View {
  return {
    id: 'users',
    label: '使用者与授权',
    count: () => known.waiting.users,
    draw: () => pageState({ state: 'empty', text: '使用者与授权' }),
  };
}
