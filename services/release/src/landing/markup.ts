import { escapeHtml } from '#common';

/** A piece of a page whose values are escaped already. */
export class Markup {
  readonly text: string;

  constructor(text: string) {
    this.text = text;
  }
}

/** Puts values into a page. Whatever is no `Markup` itself shows as text and can't end an element or an attribute. */
export function html(parts: TemplateStringsArray, ...values: unknown[]): Markup {
  return new Markup(parts.map((part, i) => (i === 0 ? '' : written(values[i - 1])) + part).join(''));
}

function written(value: unknown): string {
  if (Array.isArray(value)) return value.map(written).join('');
  return value instanceof Markup ? value.text : escapeHtml(value);
}
