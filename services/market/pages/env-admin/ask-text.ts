import { html } from 'lit';
import { dialog } from '#kit';

interface TextQuestion {
  title: string;
  text: string;
  label: string;
  action: string;
  /** Whether that is an answer; until then nobody gets further. */
  accepts: (answer: string) => boolean;
  /** Stands below the field. */
  hint: (answer: string) => string;
  /** Several lines, of so many characters at most. */
  longest?: number;
  placeholder?: string;
}

/** Asks for a text before something is taken away; gives it without the blanks around it, or null to whoever left. */
export function askText(question: TextQuestion): Promise<string | null> {
  const { title, text, label, action, accepts, hint, longest, placeholder = '' } = question;
  return new Promise((resolve) => {
    let typed = '';
    let answer: string | null = null;
    const confirm = () => {
      if (!accepts(typed)) return;
      answer = typed;
      shown.close();
    };
    const write = ({ target }: Event) => {
      typed = (target as HTMLInputElement | HTMLTextAreaElement).value.trim();
      shown.update();
    };
    const press = (event: KeyboardEvent) => {
      if (event.key === 'Enter' && !event.isComposing && (!longest || event.ctrlKey || event.metaKey)) confirm();
    };
    const field = () =>
      longest
        ? html`<textarea rows="3" maxlength=${longest} placeholder=${placeholder} @input=${write} @keydown=${press}></textarea>`
        : html`<input autocomplete="off" spellcheck="false" @input=${write} @keydown=${press}>`;
    const shown = dialog({
      title,
      focus: 'input, textarea',
      content: () => html`
        <div class="ask">
          <p>${text}</p>
          <label class="field">${label}${field()}</label>
          <p class="hint">${hint(typed)}</p>
        </div>`,
      foot: () => html`
        <button type="button" @click=${() => shown.close()}>取消</button>
        <button type="button" class="primary danger" ?disabled=${!accepts(typed)} @click=${confirm}>${action}</button>`,
      onClose: () => resolve(answer),
    });
  });
}
