import { pageState, type View } from '#kit';

export function overview(): View {
  return { id: 'overview', label: '概览', draw: () => pageState({ state: 'empty', text: '概览' }) };
}
