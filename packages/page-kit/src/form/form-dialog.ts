import { html } from 'lit';
import { dialog } from '../blocks/sheets.ts';
import type { Field, Values } from './fields.ts';
import { type FormOptions, form } from './form.ts';

export interface FormDialogOptions<Fields extends readonly Field[]>
  extends Omit<FormOptions<Fields>, 'send' | 'done' | 'back'> {
  title: string;
  subtitle?: string;
  wide?: boolean;
  /** Left out where the answer alone is wanted. */
  send?: FormOptions<Fields>['send'];
}

/**
 * A form above the page. It stays open with the reason when sending fails; gives what was sent, or null to whoever left.
 *
 *     const answer = await formDialog({
 *       title: '驳回申请',
 *       fields: [{ name: 'reason', label: '驳回原因', kind: 'area', maxLength: 200, required: '请写明原因' }],
 *       submit: '确认驳回',
 *       send: ({ reason }) => reject(id, reason),
 *     });
 *     if (answer) reload();
 */
export function formDialog<const Fields extends readonly Field[]>(
  options: FormDialogOptions<Fields>,
): Promise<Values<Fields> | null> {
  const { title, subtitle, wide } = options;
  return new Promise((resolve) => {
    let running: unknown;
    const inner = form<Fields>({
      ...options,
      send(values, button, form) {
        const outcome = options.send?.(values, button, form);
        running = outcome;
        return outcome;
      },
      done(values) {
        resolve(values);
        shown.close();
      },
      back: () => html`<button type="button" @click=${() => shown.close()}>取消</button>`,
    });
    // Leaving takes nothing back that is under way: what comes of it decides, and `done` is told first.
    const left = () => setTimeout(resolve, 0, null);
    const shown = dialog({
      title,
      subtitle,
      wide,
      content: () => inner.element,
      foot: null,
      onClose: () => void Promise.resolve(running).then(left, left),
    });
  });
}
