import type { ManifestType } from '#contracts/manifest';

/** How people and programs call each kind of app. */
const TYPE_INFO: Readonly<Record<ManifestType, { label: string; platform: string }>> = Object.freeze({
  web: { label: 'Web 应用', platform: 'web' },
  cs: { label: 'Windows 客户端', platform: 'windows' },
  android: { label: 'Android 应用', platform: 'android' },
  harmony: { label: 'HarmonyOS 应用', platform: 'harmonyos' },
});

/** What an app for devices may be delivered as, the preferred one first. */
const NATIVE_EXTS: Readonly<Record<string, readonly string[]>> = Object.freeze({
  cs: ['.exe', '.msi', '.zip'],
  android: ['.apk'],
  harmony: ['.hap'],
});

const DOWNLOAD_LABEL: Readonly<Record<string, string>> = Object.freeze({
  cs: '下载 Windows 版',
  android: '下载 APK',
  harmony: '下载 HAP',
});

const DOWNLOAD_CONTENT_TYPE = new Map([
  ['.apk', 'application/vnd.android.package-archive'],
  ['.zip', 'application/zip'],
]);

export function typeInfo(type: string | undefined): { label: string; platform: string } {
  return TYPE_INFO[type && Object.hasOwn(TYPE_INFO, type) ? (type as ManifestType) : 'web'];
}

/** An app that is only a link: it has no package, and nothing of it runs here. */
export function isExternal({ type }: { type: string }): boolean {
  return type === 'external';
}

export function nativeExtensions(type: string): readonly string[] {
  return Object.hasOwn(NATIVE_EXTS, type) ? NATIVE_EXTS[type]! : [];
}

export function downloadLabel(type: string): string {
  return Object.hasOwn(DOWNLOAD_LABEL, type) ? DOWNLOAD_LABEL[type]! : '下载';
}

export function downloadContentType(extension: string | undefined): string {
  return DOWNLOAD_CONTENT_TYPE.get((extension ?? '').toLowerCase()) ?? 'application/octet-stream';
}
