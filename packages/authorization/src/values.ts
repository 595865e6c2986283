import { isAbsent } from '#common';
import { AuthorizationConfigError } from './fault.ts';

/** A value as it appears in a message. Some values refuse to become text; they must not hide the fault itself. */
export function shown(value: unknown): string {
  try {
    return String(value);
  } catch {
    return typeof value;
  }
}

/** The trimmed text form of any value, empty for an absent one. */
export function plainText(value: unknown): string {
  return isAbsent(value) ? '' : shown(value).trim();
}

/** The trimmed, non-empty texts of a list, in their order. */
export function texts(values: readonly unknown[]): string[] {
  return values.map(plainText).filter((text) => text !== '');
}

export function distinct<T>(values: readonly T[]): T[] {
  return [...new Set(values)];
}

export function oneOf<T extends string>(value: unknown, choices: readonly T[], label: string): T {
  const found = choices.find((choice) => choice === value);
  if (found !== undefined) return found;
  throw new AuthorizationConfigError(`${label} 非法：'${shown(value)}'，可选 ${choices.join(' | ')}`);
}
