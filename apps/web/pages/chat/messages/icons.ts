/*
 * Makes the icons once, at import, for sharing between messages.
 */
import { icon } from '#kit';

export const ICON_COPY = icon('copy');
export const ICON_REGEN = icon('retry');
export const ICON_THUMB = icon('thumb');
