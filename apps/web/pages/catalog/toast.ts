import { toastFor } from '#kit';

/** One line at the bottom of the page; it takes the place of the one before. */
export const toast = toastFor(2200, { alone: true });
