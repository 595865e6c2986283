import { pageState, type View } from '#kit';

export function system(): View {
  return { id: 'system', label: '系统信息', draw: () => pageState({ state: 'empty', text: '系统信息' }) };
}
