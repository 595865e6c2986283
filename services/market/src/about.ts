/**
 * Gives the market service its name and its version number.
 */
export const SERVICE = 'davudov-market';
export const VERSION = '0.4.0';
