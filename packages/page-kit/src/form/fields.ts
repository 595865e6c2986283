import { html, nothing, type TemplateResult } from 'lit';
import { ifDefined } from 'lit/directives/if-defined.js';
import { repeat } from 'lit/directives/repeat.js';

export interface Choice {
  value: string;
  label: string;
  /** Shown, but not to be had here. */
  disabled?: boolean;
}

/** A field that draws itself, such as `uploadField`. */
export interface Control<Value> {
  readonly element: HTMLElement;
  readonly value: Value;
  clear(): void;
}

export interface Field {
  name: string;
  label: string;
  /** `area`: several lines. `choice`: one of `options`. `tick`: yes or no. */
  kind?: 'text' | 'password' | 'number' | 'area' | 'choice' | 'tick';
  /** What it holds at first. */
  value?: string | number | boolean;
  /** A function is asked at every redraw; what the user chose stays chosen as long as it is offered. */
  options?: readonly Choice[] | (() => readonly Choice[]);
  /** Offered to whoever writes a line; anything else can be written too. A function is asked at every redraw. */
  suggestions?: readonly Choice[] | (() => readonly Choice[]);
  control?: Control<unknown>;
  placeholder?: string;
  hint?: unknown;
  /** What to say when it is left empty. */
  required?: string;
  /** What is wrong with the text in it, in words; empty when nothing is. */
  check?: (text: string) => string;
  /** The codes with which the service refuses what stands here; its words then appear below the field. */
  reasons?: readonly string[];
  /** A password that the user may look at while typing. */
  reveal?: boolean;
  maxLength?: number;
  min?: number;
  max?: number;
  /** Lines of an area. */
  rows?: number;
  /** Takes the form's whole width. */
  wide?: boolean;
  disabled?: boolean;
  autocomplete?: AutoFill;
}

/** What a form hands over: text without the blanks around it, a number or null, true or false, a control's own value. */
export type Values<Fields extends readonly Field[]> = {
  [One in Fields[number] as One['name']]: One extends { control: Control<infer Value> }
    ? Value
    : One extends { kind: 'tick' }
      ? boolean
      : One extends { kind: 'number' }
        ? number | null
        : string;
};

type Box = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

/** The form's own element for a field; none for a control, or before the form is drawn. */
export function boxOf(form: HTMLFormElement, name: string): Box | null {
  return form.querySelector<Box>(`[name="${CSS.escape(name)}"]`);
}

export function readField(form: HTMLFormElement, { name, kind, control }: Field): unknown {
  if (control) return control.value;
  const box = boxOf(form, name)!;
  if (kind === 'tick') return (box as HTMLInputElement).checked;
  if (kind === 'number' && box.value === '') return box.validity.badInput ? Number.NaN : null; // `1e` reads as empty
  if (kind === 'number') return Number(box.value);
  return kind === 'password' ? box.value : box.value.trim();
}

export function writeField(form: HTMLFormElement, { name, kind, control }: Field, value: unknown): void {
  const box = boxOf(form, name);
  if (control) control.clear();
  else if (kind === 'tick') (box as HTMLInputElement).checked = value === true;
  else box!.value = String(value ?? '');
}

export function focusField(form: HTMLFormElement, { name, control }: Field): void {
  (control ? control.element.querySelector<HTMLElement>('input, button') : boxOf(form, name))?.focus();
}

/** What is wrong with a field before anybody else is asked; empty when nothing is. */
export function faultOf({ required, check, control }: Field, value: unknown): string {
  if (Number.isNaN(value)) return '请填写数字';
  if (required && (value === '' || value === null || value === false)) return required;
  return check && !control ? check(String(value ?? '')) : '';
}

/**
 * A field with its name, its hint and what is wrong with it. What the user types lives in the element alone: the value
 * given here counts once, so that no redraw takes away what was typed since.
 */
export function fieldView(field: Field, id: string, fault: string, typed: number): TemplateResult {
  const { label, kind, hint, maxLength, wide, control } = field;
  const below = html`
    <div class="below" id="${id}-more">
      ${fault ? html`<p class="fault" role="alert">${fault}</p>` : hint ? html`<p class="hint">${hint}</p>` : nothing}
      ${kind === 'area' && maxLength ? html`<span class="hint counter" aria-hidden="true">${typed} / ${maxLength}</span>` : nothing}
    </div>
  `;
  const shape = `form-field ${wide ? 'wide' : ''} ${fault ? 'wrong' : ''}`;
  if (control) {
    return html`<div class=${shape} role="group" aria-label=${label}><span>${label}</span>${control.element}${below}</div>`;
  }
  if (kind === 'tick')
    return html`<div class="${shape} tick"><label>${tickBox(field, id)} ${label}</label>${below}</div>`;
  return html`<div class=${shape}><label for=${id}>${label}</label>${box(field, id, fault !== '')}${below}</div>`;
}

function tickBox({ name, value, disabled }: Field, id: string): TemplateResult {
  return html`<input type="checkbox" id=${id} name=${name} .checked=${value === true} ?disabled=${disabled}
    aria-describedby="${id}-more">`;
}

function box(field: Field, id: string, wrong: boolean): TemplateResult {
  const { name, kind = 'text', value = '', placeholder = '', disabled, options = [], suggestions } = field;
  const more = `${id}-more`;
  if (kind === 'choice') {
    return html`
      <select id=${id} name=${name} ?disabled=${disabled} aria-describedby=${more} aria-invalid=${wrong}>
        ${repeat(
          listOf(options),
          (choice) => choice.value,
          (choice) => html`<option value=${choice.value} ?selected=${choice.value === value}
            ?disabled=${choice.disabled}>${choice.label}</option>`,
        )}
      </select>`;
  }
  if (kind === 'area') {
    return html`
      <textarea id=${id} name=${name} rows=${field.rows ?? 3} .value=${String(value)} placeholder=${placeholder}
        maxlength=${ifDefined(field.maxLength)} ?disabled=${disabled} aria-describedby=${more} aria-invalid=${wrong}
      ></textarea>`;
  }
  const line = html`
    <input id=${id} name=${name} type=${kind} .value=${String(value)} placeholder=${placeholder}
      maxlength=${ifDefined(field.maxLength)} min=${ifDefined(field.min)} max=${ifDefined(field.max)} step="any"
      autocomplete=${field.autocomplete ?? (kind === 'password' ? 'new-password' : 'off')} spellcheck="false" ?disabled=${disabled}
      list=${ifDefined(suggestions && `${id}-list`)} aria-describedby=${more} aria-invalid=${wrong}>
    ${suggestions ? html`<datalist id="${id}-list">${listOf(suggestions).map(suggestion)}</datalist>` : nothing}`;
  if (!field.reveal) return line;
  return html`
    <span class="revealed">${line}<button type="button" class="small quiet" aria-label="显示密码" aria-pressed="false"
      @click=${reveal}>显示</button></span>`;
}

const listOf = (choices: readonly Choice[] | (() => readonly Choice[])) =>
  typeof choices === 'function' ? choices() : choices;

const suggestion = ({ value, label }: Choice) => html`<option value=${value}>${label}</option>`;

/** No redraw touches what it changes, since the templates say the same every time. */
function reveal({ currentTarget }: Event): void {
  const button = currentTarget as HTMLButtonElement;
  const line = button.parentElement!.querySelector('input')!;
  const isShown = line.type === 'password';
  line.type = isShown ? 'text' : 'password';
  button.textContent = isShown ? '隐藏' : '显示';
  button.ariaLabel = isShown ? '隐藏密码' : '显示密码';
  button.ariaPressed = String(isShown);
  line.focus();
}
