import { installPath, isRecord, readJson, textOf } from '#common';

export interface BuildInfo {
  /** Empty when the install folder does not say. */
  version: string;
  /** The desktop host that the build used. */
  hostRuntime: string | null;
  builtAt: string | null;
}

/** What the build wrote into `version.json`. */
export function buildInfo(): BuildInfo {
  const found = readJson<Record<string, unknown>>(installPath('version.json'), {}, isRecord);
  return {
    version: textOf(found.version),
    hostRuntime: textOf(found.hostRuntime) || null,
    builtAt: textOf(found.builtAt) || null,
  };
}
