import { html, nothing } from 'lit';
import { layer } from './layer.ts';

export interface ActionDialogOptions {
  title: string;
  text?: string;
  /** A line to fill in before the action. */
  field?: { value: string; placeholder: string; maxLength: number };
  /** Label of the button that acts. */
  action: string;
  /** Label of the way back; `取消` when not given. */
  cancel?: string;
  /** The action takes something away: then the way back has the focus. */
  danger?: boolean;
  /** Shown while it runs. */
  busy: string;
  /** Does it, and gives what went wrong in words; empty text ends the dialog, null leaves it as it is. */
  run(value: string): Promise<string | null> | string | null;
  /** What follows once it is done and the dialog is gone. */
  done?(): void;
  /** What gets the focus back at the end. */
  back?: HTMLElement | null;
}

/** Asks before something is done, or for a name; stays open with the reason when it fails. */
export function actionDialog(options: ActionDialogOptions): void {
  const { title, text, field, action, danger } = options;
  let running = false;
  let message = '';
  const typed = () => dialog.element.querySelector('input')?.value ?? '';
  const act = async (event: Event) => {
    event.preventDefault();
    if (running) return;
    const work = options.run(typed());
    running = work instanceof Promise;
    message = running ? options.busy : message;
    dialog.update();
    const fault = await work;
    running = false;
    if (fault === '') {
      dialog.close();
      options.done?.();
      return;
    }
    message = fault ?? '';
    dialog.update();
    dialog.element.querySelector<HTMLElement>(field ? 'input' : '.primary')?.focus();
  };
  const dialog = layer({
    label: title,
    back: options.back,
    focus: danger ? '.cancel' : 'input',
    content: () => html`
      <form @submit=${act}>
        <h2>${title}</h2>
        ${text ? html`<p>${text}</p>` : nothing}
        ${
          field
            ? html`<input
                .value=${field.value}
                placeholder=${field.placeholder}
                aria-label=${field.placeholder}
                maxlength=${field.maxLength}
                aria-invalid=${message !== '' && !running}
                autocomplete="off"
              >`
            : nothing
        }
        <p class=${running ? 'message' : 'message bad'} role="alert">${message}</p>
        <div class="actions">
          <button type="button" class="cancel" @click=${() => dialog.close()}>${options.cancel ?? '取消'}</button>
          <button class=${danger ? 'primary danger' : 'primary'} ?disabled=${running} aria-busy=${running}>${action}</button>
        </div>
      </form>
    `,
  });
}
