import { html } from 'lit';
import { dialog } from '#kit';

interface Question {
  title: string;
  content: unknown;
  /** Label of the yes. */
  action?: string;
  /** False for something that is only told. */
  cancel?: boolean;
}

/** Asks above the page. The yes has the focus, so that Enter says it; everything else is a no. */
export function ask({ title, content, action = '知道了', cancel = true }: Question): Promise<boolean> {
  return new Promise((resolve) => {
    let yes = false;
    const agree = () => {
      yes = true;
      shown.close();
    };
    const shown = dialog({
      title,
      content: () => html`<div class="told">${content}</div>`,
      foot: () => html`
        ${cancel ? html`<button type="button" @click=${() => shown.close()}>取消</button>` : ''}
        <button type="button" class="primary" @click=${agree}>${action}</button>
      `,
      focus: '.primary',
      onClose: () => resolve(yes),
    });
  });
}
