import { toastFor } from '#kit';

/** Says something in passing, for long enough to read the reason of a failure. */
export const toast = toastFor(4200);
