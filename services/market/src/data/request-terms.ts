/*
 * Turns the untyped body of a key request into checked terms, or throws a `Refusal` whose reason
 * names the first thing amiss. `termsFrom` settles the scopes first, since they decide whether
 * `writePurpose` is required; the other terms follow. Each scope is rebuilt with four known
 * fields, so nothing else in the body gets through. The app, the developer and the requester are
 * left out of `Terms` and are not read from the body.
 */
import { asList, cutUnits, isAbsent, isRecord, numberOf, Refusal, textOf } from '#common';
import type { DataScope } from '#contracts/dataauth';
import type { NewRequest } from '../app-key-requests.ts';

const USUAL_DAYS = 365;
const MAX_DAYS = 3650;
const MAX_SCOPES = 100;

type Terms = Omit<NewRequest, 'appId' | 'devId' | 'requester'>;

/** What a developer asks for, checked as the approver needs it. */
export function termsFrom(body: Record<string, unknown>): Terms {
  const dataScopes = normalizeRequestScopes(body.dataScopes);
  const purpose = textOf(body.purpose);
  const writePurpose = textOf(body.writePurpose);
  const contact = cutUnits(textOf(body.contact), 120);
  if (purpose.length < 10) throw new Refusal('purpose_too_short', '用途说明至少 10 个字（审批人主要看这一段）');
  // The upper limit counts the text as it was sent, while the lower one counts what `textOf` made
  // of it.
  if (String(body.purpose).length > 300) throw new Refusal('purpose_too_long', '用途说明最多 300 个字');
  if (scopesHaveWrite(dataScopes) && writePurpose.length < 10) {
    const message = '含写权限时必须说明具体点位、二次确认与审计方式（至少 10 个字）';
    throw new Refusal('write_purpose_required', message);
  }
  // An empty string counts as not given, so a blank form field gets 365 days. A result of 3650
  // passes; 3651, 0 and 1.5 are refused.
  const days = isAbsent(body.days) || body.days === '' ? USUAL_DAYS : numberOf(body.days);
  if (!Number.isInteger(days) || days < 1 || days > MAX_DAYS) {
    throw new Refusal('bad_days', '使用期限需为 1–3650 天');
  }
  if (!contact) throw new Refusal('contact_required', '联系人不能为空');
  const note = cutUnits(typeof body.note === 'string' ? body.note : textOf(body.note), 500);
  return { dataScopes, purpose, writePurpose, days, contact, note };
}

function normalizeRequestScopes(scopes: unknown): DataScope[] {
  if (!Array.isArray(scopes) || scopes.length === 0) {
    throw new Refusal('dataScopes_required', '至少选择 1 项数据范围');
  }
  if (scopes.length > MAX_SCOPES) throw new Refusal('too_many_scopes', '数据范围最多 100 项');
  return scopes.map(normalizeScope);
}

function normalizeScope(scope: unknown): DataScope {
  const refuse = (message: string) => new Refusal('bad_data_scopes', message);
  if (!isRecord(scope)) throw refuse('dataScopes 每项必须是对象');
  const system = textOf(scope.system);
  const deviceType = textOf(scope.deviceType);
  if (!system || !deviceType) throw refuse('每项范围必须带 system 与 deviceType');
  // Empty names are dropped before the count, so a list of nothing but blanks is refused like an
  // empty one.
  const named = asList(scope.dataDomains).map(textOf).filter(Boolean);
  if (named.length === 0) throw refuse('每项范围至少要有 1 个数据域');
  const access = textOf(scope.access).toLowerCase() || 'read';
  if (access !== 'read' && access !== 'write') throw refuse('access 只能是 read | write');
  return {
    system: cutUnits(system, 32),
    deviceType: cutUnits(deviceType, 32),
    dataDomains: [...new Set(named)].map((domain) => cutUnits(domain, 64)),
    access,
  };
}

/** Whether somebody could switch equipment with it. */
export function scopesHaveWrite(scopes: DataScope[]): boolean {
  // A scope can count as writing although its access is `read`: `{ access: 'read', dataDomains:
  // ['control'] }` gives true, and `termsFrom` then demands a `writePurpose`. The names are
  // compared exactly, capitals included.
  return scopes.some(
    ({ access, dataDomains = [] }) =>
      access === 'write' || dataDomains.includes('control') || dataDomains.includes('controlCommand'),
  );
}
