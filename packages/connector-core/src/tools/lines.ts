import { padDisplay } from '../text.ts';

/** Prints `label    value`, with the values of all lines below each other. */
export function labelled(width: number): (label: string, value: unknown) => void {
  return (label, value) => console.log(padDisplay(label, width) + value);
}

/** A title between two rules. */
export function heading(title: string, width: number, rule = '─'): void {
  console.log([rule.repeat(width), title, rule.repeat(width)].join('\n'));
}
