import { isRecord } from '#common/text';

/** The rules that every component applies to packages. `contracts.json` states them for people; change both together. */
export const CONTRACTS_VERSION = '1.0.0';

export const MANIFEST_TYPES = Object.freeze(['web', 'cs', 'harmony', 'android'] as const);
export type ManifestType = (typeof MANIFEST_TYPES)[number];
export type ManifestKind = 'app' | 'connector' | 'template';

export const APP_ID_RE = /^[a-z][a-z0-9-]{1,38}$/;
export const VERSION_RE = /^\d+\.\d+\.\d+([-.+][0-9A-Za-z.-]+)?$/;

/** A package of type `cs` holds no back end that the environment service could run. */
export const ARTIFACT_ERROR_CODES = Object.freeze({ CS_BACKEND_MISSING: 'cs_backend_missing' } as const);

/** `manifest.json` at the root of an app or connector package. It may hold more. */
export interface PackageManifest {
  appId?: string;
  /** The identity of a connector package, in place of `appId`. */
  connectorId?: string;
  version: string;
  name: string;
  /** Absent means `web`. */
  type?: ManifestType;
  entry?: string;
  backend?: { entry?: string; healthUrl?: string; [more: string]: unknown };
  requestedCapabilities?: string[];
  requestedScopes?: Record<string, unknown> | Record<string, unknown>[];
  [more: string]: unknown;
}

export type ManifestError =
  | 'manifest_not_object'
  | 'manifest_appId_mismatch'
  | 'manifest_version_mismatch'
  | 'manifest_missing_name'
  | 'manifest_bad_type'
  | 'manifest_missing_entry'
  | 'manifest_cs_missing_backend_health'
  | 'manifest_bad_capabilities'
  | 'manifest_bad_scopes';

export function isValidAppId(value: unknown): boolean {
  return APP_ID_RE.test(String(value ?? ''));
}

export function isValidVersion(value: unknown): boolean {
  return VERSION_RE.test(String(value ?? ''));
}

/** All that is wrong with a manifest, judged under the id and version that its package is registered with. */
export function validateManifest(
  manifest: unknown,
  appId: string,
  version: string,
  kind: ManifestKind = 'app',
): ManifestError[] {
  if (!isRecord(manifest)) return ['manifest_not_object'];
  const type = manifest.type || 'web';
  const backend = manifest.backend as { healthUrl?: unknown } | null | undefined;
  const faults: [boolean, ManifestError][] = [
    [(kind === 'connector' ? manifest.connectorId : manifest.appId) !== appId, 'manifest_appId_mismatch'],
    [manifest.version !== version, 'manifest_version_mismatch'],
    [!manifest.name, 'manifest_missing_name'],
    [!MANIFEST_TYPES.includes(type as ManifestType), 'manifest_bad_type'],
    [type === 'web' && kind === 'app' && !manifest.entry, 'manifest_missing_entry'],
    [type === 'cs' && !backend?.healthUrl, 'manifest_cs_missing_backend_health'],
    [!Array.isArray(manifest.requestedCapabilities) && kind !== 'connector', 'manifest_bad_capabilities'],
    [Boolean(manifest.requestedScopes) && typeof manifest.requestedScopes !== 'object', 'manifest_bad_scopes'],
  ];
  return faults.filter(([found]) => found).map(([, code]) => code);
}
