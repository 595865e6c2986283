import { pageState, type View } from '#kit';

export function auditLog(): View {
  return { id: 'audit', label: '审计日志', draw: () => pageState({ state: 'empty', text: '审计日志' }) };
}
