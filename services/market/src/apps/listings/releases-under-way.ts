import { serial } from '#common';

/** The versions that each release of an app needs, for those that are under way or wait for their turn. */
const underWay = new Map<string, Set<string>[]>();

/**
 * While an app is released, production is in between: its versions then say nothing about what should be online. One
 * release follows another, for two at once would leave either version in some environments. `needed` has the version
 * that is released; those to which environments may have to return are added as soon as they are known.
 */
export async function whileReleasing<T>(appId: string, needed: Set<string>, release: () => Promise<T>): Promise<T> {
  underWay.set(appId, [...(underWay.get(appId) ?? []), needed]);
  try {
    return await serial(`release:${appId}`, release);
  } finally {
    const others = underWay.get(appId)!.filter((one) => one !== needed);
    if (others.length > 0) underWay.set(appId, others);
    else underWay.delete(appId);
  }
}

export function appsBeingReleased(): Set<string> {
  return new Set(underWay.keys());
}

/** A release under way puts this version into environments, or may have to bring it back. */
export function isNeededByRelease(appId: string, version: string): boolean {
  return underWay.get(appId)?.some((needed) => needed.has(version)) ?? false;
}
