import { pageState, type View } from '#kit';

export function apps(): View {
  return { id: 'apps', label: '应用管理', draw: () => pageState({ state: 'empty', text: '应用管理' }) };
}
