import { numberOf } from '#common';

/** These modules also run in the local gateway, so they read their settings themselves, each when it is used. */
export function numberSetting(name: string, usual: number, least = 0): number {
  const value = numberOf(process.env[name]);
  return value >= least ? value : usual;
}

export function countSetting(name: string, usual: number, least = 1): number {
  return Math.floor(numberSetting(name, usual, least));
}
