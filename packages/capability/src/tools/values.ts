import { isAbsent } from '#common';

/** Values of another service's reply, which may lack anything. */
export type Data = Record<string, unknown>;

export function isEmpty(value: unknown): value is undefined | null | '' {
  return isAbsent(value) || value === '';
}
