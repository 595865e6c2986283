import { dialog, formDialog, toastFor } from '#kit';

/** Says something in passing, in place of what was said before. */
export const toast = toastFor(3600, { alone: true });

/** Does what a button is for. What goes wrong is said in passing, after `prefix`. */
export async function attempt(prefix: string, act: () => Promise<unknown>): Promise<void> {
  try {
    await act();
  } catch (fault) {
    toast(prefix + (fault as Error).message, 'bad');
  }
}

interface ReasonOptions {
  title?: string;
  /** What it is about. */
  target?: string;
  placeholder?: string;
  action?: string;
}

/** Asks why something is refused; null when the user thinks better of it. */
export async function askReason(options: ReasonOptions): Promise<string | null> {
  const {
    title = '驳回申请',
    target,
    placeholder = '写清楚缺什么、为什么不能通过，申请人会看到。',
    action = '确认驳回',
  } = options;
  const answer = await formDialog({
    title,
    subtitle: target,
    fields: [
      {
        name: 'reason',
        label: '驳回原因（必填，≤200 字）',
        kind: 'area',
        maxLength: 200,
        placeholder,
        check: (text) => (text.length < 2 ? '至少填 2 个字' : ''),
        wide: true,
      },
    ],
    submit: [{ id: 'reject', label: action, danger: true }],
  });
  return answer?.reason ?? null;
}

export function showInfo(title: string, content: () => unknown): void {
  dialog({ title, content, focus: 'footer button' });
}
