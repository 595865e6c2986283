/*
 * Resolves a device code to its system, device type and, where it can be told, station, asking the
 * exact table before the patterns and giving null for a code that neither has.
 */
import { textOf } from '#common';
import type { ResolvedDevice } from '#contracts/dataauth';

type DeviceKind = Omit<ResolvedDevice, 'deviceCode'>;

const pump: DeviceKind = { system: 'BAS', deviceType: 'pump', station: 'QRT' };

const KNOWN_DEVICES = new Map<string, DeviceKind>([
  ['S0708QR-DUV-03-04', pump],
  ['S0708QR-DUV-03-04_OUT', pump],
  ['S0708QR-DUV-15-16', pump],
  ['S0708QR-DUV-15-16_OUT', pump],
  ['PUMP01', pump],
  ['ESC01', { system: 'ASC', deviceType: 'escalator', station: 'QRT' }],
  ['ELEV01', { system: 'ASC', deviceType: 'elevator', station: 'QRT' }],
]);

/** Site codes: line, station, subsystem, serial. Only verified rules stand here; other codes are never guessed. */
const CODE_RULES: { pattern: RegExp; system: string; deviceType: string }[] = [
  { pattern: /^S0708([A-Z]{2,4})-DUV(?:[-_]|$)/, system: 'BAS', deviceType: 'pump' },
  { pattern: /^VCM-/, system: 'CCTV', deviceType: 'camera' },
];

/** Every system and type that these tables have. */
export const KNOWN_NAMES: ReadonlySet<string> = new Set(
  [...KNOWN_DEVICES.values(), ...CODE_RULES].flatMap(({ system, deviceType }) => [system, deviceType]),
);

export function resolveDevice(deviceCode: string | null | undefined): ResolvedDevice | null {
  const code = textOf(deviceCode);
  if (!code) return null;
  // The table has to come first: S0708QR-DUV-03-04 also fits the first rule, which would give
  // station QR instead of QRT.
  const known = KNOWN_DEVICES.get(code);
  if (known) return { deviceCode: code, ...known };
  for (const { pattern, system, deviceType } of CODE_RULES) {
    const match = pattern.exec(code);
    // The camera rule has no group, so `match[1]` is undefined there and the spread adds no
    // `station` key at all.
    if (match) return { deviceCode: code, system, deviceType, ...(match[1] && { station: match[1] }) };
  }
  return null;
}
