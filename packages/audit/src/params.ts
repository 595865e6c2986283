import { isRecord } from '#common';
import type { ParamSummary } from '#contracts/audit';

const MAX_KEYS = 12;
const MAX_CODES = 10;

/** What may be recorded of a call's parameters: their names, the property codes and the device, never another value. */
export function summarizeParams(params: unknown): ParamSummary {
  if (!isRecord(params)) return { keys: [], codes: [] };
  const { code, codes, deviceCode } = params;
  const listed = (Array.isArray(codes) ? codes : []).filter(isText).slice(0, MAX_CODES);
  return {
    keys: Object.keys(params).slice(0, MAX_KEYS),
    codes: [...new Set([code, ...listed].filter(isText))].slice(0, MAX_CODES),
    deviceCode: isText(deviceCode) ? deviceCode : null,
  };
}

const isText = (value: unknown): value is string => typeof value === 'string';
