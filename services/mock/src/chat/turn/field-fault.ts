import { Refusal } from '#common';

/** What is wrong with a field of a turn request: a code for programs and a Chinese text for people. */
export interface FieldFault {
  error: string;
  message: string;
}

/** What the check of a field gave; a fault refuses the whole request. */
export function accepted<T extends object>(checked: T | FieldFault): T {
  if ('error' in checked) throw new Refusal(checked.error, checked.message);
  return checked;
}
