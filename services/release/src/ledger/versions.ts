import { compareVersions } from '#common';

/** What clients run on that name no platform. */
export const USUAL_PLATFORM = 'win-x64';

/** Only such a text ever becomes part of a path. */
export function isValidVersion(text: string): boolean {
  return /^\d+\.\d+\.\d+(-[\dA-Za-z.-]+)?$/.test(text);
}

export function isValidPlatform(text: string): boolean {
  return /^[a-z][a-z\d-]{1,23}$/.test(text);
}

/** The line that a version belongs to: `0.5.0` of `0.5.0-rc.1`. */
export function baseVersion(version: string): string {
  return version.split('-', 1)[0]!;
}

/** Orders by the three numbers, then development build, candidate and release, each by its own number. */
export const compareVersion = compareVersions('stages');
