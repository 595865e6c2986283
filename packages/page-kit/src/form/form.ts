import { html, nothing, type TemplateResult } from 'lit';
import { refusalText } from '../blocks/refusal.ts';
import type { Tone } from '../blocks/status.ts';
import { mount } from '../mount.ts';
import type { Reply } from '../request.ts';
import { toast } from '../toast.ts';
import { boxOf, type Field, faultOf, fieldView, focusField, readField, type Values, writeField } from './fields.ts';

/** How sending went: a reply, or what went wrong in words. Nothing, an empty text or a reply that is ok: it is done. */
// biome-ignore lint/suspicious/noConfusingVoidType: a `send` that says nothing has nothing to complain about
export type Outcome = Reply<unknown> | string | undefined | void;

export interface SubmitButton {
  /** Handed to `send`. */
  id: string;
  label: string;
  danger?: boolean;
}

export interface FormOptions<Fields extends readonly Field[]> {
  fields: Fields;
  /** The button, or several of which each sends the form in its own way; the first is the main one. */
  submit: string | readonly SubmitButton[];
  /** Whether there is enough to send; asked at every change, and the buttons are off until then. */
  ready?: (values: Values<Fields>) => boolean;
  /** What is wrong with the values together; empty when nothing is. */
  check?: (values: Values<Fields>, button: string) => string;
  /** Gets the form too, to say how far it has come or to empty a field. */
  send: (values: Values<Fields>, button: string, form: Form<Fields>) => Promise<Outcome> | Outcome;
  /** Said while it is being sent, such as `保存中…`. */
  busy?: string;
  /** Stands before the reason of a failure: `创建失败` gives `创建失败：配额不足`. */
  failed?: string;
  /** What follows once it went through. */
  done?: (values: Values<Fields>) => void;
  /** Stands between the fields and the buttons. */
  note?: () => unknown;
  /** Stands before the buttons: the way back. */
  back?: () => unknown;
}

export interface Form<Fields extends readonly Field[]> {
  readonly element: HTMLFormElement;
  readonly values: Values<Fields>;
  /** Puts values into fields, over what was typed. */
  set(values: { [Name in keyof Values<Fields>]?: string | number | boolean | null }): void;
  /** Says something beside the buttons. */
  say(text: string, tone?: Tone): void;
  focus(name: keyof Values<Fields>): void;
  redraw(): void;
}

interface State {
  prefix: string;
  buttons: readonly SubmitButton[];
  /** What is wrong, by the name of the field. */
  faults: Record<string, string>;
  message: { text: string; tone: Tone };
  /** The button whose sending runs. */
  sending: string | null;
}

let forms = 0;

/**
 * A form from a description of its fields. It keeps what was typed through every redraw, checks before it sends, sends
 * once however often the button is pressed, and puts the service's refusal below the field that it is about.
 *
 *     const create = form({
 *       fields: [{ name: 'name', label: '名称', required: '名称不能为空', reasons: ['name_taken'] }],
 *       submit: '创建环境',
 *       failed: '创建失败',
 *       send: (values) => request('/env/vms', { body: values }),
 *     });
 */
export function form<const Fields extends readonly Field[]>(options: FormOptions<Fields>): Form<Fields> {
  const { fields, submit } = options;
  const element = document.createElement('form');
  element.className = 'form';
  element.noValidate = true;
  const state: State = {
    prefix: `form${++forms}-`,
    buttons: typeof submit === 'string' ? [{ id: '', label: submit }] : submit,
    faults: {},
    message: { text: '', tone: 'plain' },
    sending: null,
  };
  const redraw = mount(element, () => formView(element, options, state));
  if (options.ready) redraw(); // only now there are values to ask about
  const shown: Form<Fields> = {
    element,
    get values() {
      return valuesIn(element, fields);
    },
    set(values) {
      for (const field of fields) {
        if (field.name in values) writeField(element, field, values[field.name as keyof typeof values]);
      }
      redraw();
    },
    say(text, tone = 'plain') {
      state.message = { text, tone };
      redraw();
    },
    focus: (name) => focusField(element, fields.find((field) => field.name === name)!),
    redraw,
  };
  element.addEventListener('submit', (event) => {
    event.preventDefault();
    const button = event.submitter as HTMLButtonElement | null;
    if (state.sending === null) void send(shown, options, state, button?.value ?? state.buttons[0]!.id);
  });
  element.addEventListener('input', ({ target }) => {
    delete state.faults[(target as HTMLInputElement).name];
    redraw();
  });
  element.addEventListener('keydown', (event) => {
    // With two ways to send it, Enter in a line would choose one of them unasked.
    const line = event.target instanceof HTMLInputElement;
    if (event.key === 'Enter' && line && state.buttons.length > 1) event.preventDefault();
  });
  return shown;
}

function valuesIn<Fields extends readonly Field[]>(element: HTMLFormElement, fields: Fields): Values<Fields> {
  return Object.fromEntries(fields.map((field) => [field.name, readField(element, field)])) as Values<Fields>;
}

async function send<Fields extends readonly Field[]>(
  shown: Form<Fields>,
  options: FormOptions<Fields>,
  state: State,
  button: string,
): Promise<void> {
  const { values, say } = shown;
  const refuse = (faults: [name: string, text: string][]) => {
    state.faults = Object.fromEntries(faults);
    say('');
    shown.focus(faults[0]![0] as keyof Values<Fields>);
  };
  const wrong = options.fields
    .map((field): [string, string] => [field.name, faultOf(field, values[field.name as keyof typeof values])])
    .filter(([, text]) => text);
  if (wrong.length) return refuse(wrong);
  state.faults = {};
  const together = options.check?.(values, button);
  if (together) return say(together, 'bad');

  const { busy = '', failed } = options;
  state.sending = button;
  say(busy);
  const refusal = await refusalOf(() => options.send(values, button, shown));
  state.sending = null;
  if (!refusal) {
    say(state.message.text === busy ? '' : state.message.text, state.message.tone); // `send` may have said something
    return options.done?.(values);
  }
  const about = options.fields.find(({ reasons }) => reasons?.includes(refusal.reason));
  if (about) return refuse([[about.name, refusal.text]]);
  const text = failed ? `${failed}：${refusal.text}` : refusal.text;
  say(text, 'bad');
  if (!shown.element.isConnected) toast(text, 'bad'); // whoever left meanwhile still learns that it came to nothing
}

async function refusalOf(act: () => Promise<Outcome> | Outcome): Promise<{ text: string; reason: string } | null> {
  try {
    const outcome = await act();
    if (!outcome || (typeof outcome !== 'string' && outcome.ok)) return null;
    if (typeof outcome === 'string') return { text: outcome, reason: '' };
    return { text: refusalText(outcome), reason: outcome.body?.reason ?? outcome.body?.error ?? '' };
  } catch (fault) {
    reportError(fault); // a fault of the page itself must not leave the form waiting for ever
    return { text: '操作失败', reason: '' };
  }
}

function formView<Fields extends readonly Field[]>(
  element: HTMLFormElement,
  { fields, note, back, ready }: FormOptions<Fields>,
  { prefix, buttons, faults, message, sending }: State,
): TemplateResult {
  const isDrawn = element.childElementCount > 0;
  const off = ready ? !(isDrawn && ready(valuesIn(element, fields))) : false;
  return html`
    ${fields.map((field) => {
      const typed = boxOf(element, field.name)?.value ?? String(field.value ?? '');
      return fieldView(field, prefix + field.name, faults[field.name] ?? '', typed.length);
    })}
    ${note ? html`<div class="wide">${note()}</div>` : nothing}
    <div class="actions wide">
      <p class="message ${message.tone}" role=${message.tone === 'bad' ? 'alert' : 'status'}>${message.text}</p>
      ${back?.() ?? nothing}
      ${buttons.map(
        ({ id, label, danger }, index) => html`
          <button value=${id} class="${index ? '' : 'primary'} ${danger ? 'danger' : ''}" aria-busy=${sending === id}
            aria-disabled=${sending !== null} ?disabled=${off}>${label}</button>`,
      )}
    </div>
  `;
}
