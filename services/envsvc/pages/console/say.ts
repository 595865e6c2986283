import { toastFor } from '#kit';

/** Says something in passing, for long enough to read the service's own words. */
export const toast = toastFor(4200);
