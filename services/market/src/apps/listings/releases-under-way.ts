import { serial } from '#common';

/** How many releases of an app are under way, or wait for their turn. */
const underWay = new Map<string, number>();

/**
 * While an app is released, production is in between: its versions then say nothing about what should be online. One
 * release follows another, for two at once would leave either version in some environments.
 */
export async function whileReleasing<T>(appId: string, release: () => Promise<T>): Promise<T> {
  underWay.set(appId, (underWay.get(appId) ?? 0) + 1);
  try {
    return await serial(`release:${appId}`, release);
  } finally {
    const others = underWay.get(appId)! - 1;
    if (others > 0) underWay.set(appId, others);
    else underWay.delete(appId);
  }
}

export function appsBeingReleased(): Set<string> {
  return new Set(underWay.keys());
}
