import { recordsIn } from '#common/text';
import type { DataScope } from '#contracts/dataauth';
import { dayAndTime } from '#kit';

/** How an app stands with its key, as far as it decides what the app may use. */
export interface Granted {
  status: string;
  key: { dataScopes: DataScope[] } | null;
  grant?: { dataScopes: DataScope[] } | null;
}

/** What the app may use now. Nothing that isn't certain counts. */
export function grantScopes({ status, key, grant }: Granted): DataScope[] {
  if (status === 'inherited') return recordsIn(key?.dataScopes);
  return status === 'approved' ? recordsIn(grant?.dataScopes ?? key?.dataScopes) : [];
}

/**
 * What an app's own key opens. The next key takes its place, so whoever asks for more data asks for this again; and the
 * market wants a reason for all writing, which was given once already.
 */
export function keptScopes(granted: Granted): { scopes: DataScope[]; writePurpose: string } {
  const scopes = granted.status === 'approved' ? grantScopes(granted) : [];
  const writes = scopes.some(({ access }) => access === 'write' || access === '*');
  return { scopes, writePurpose: writes ? '沿用已批准的写权限，范围和用途不变，期限随本次申请。' : '' };
}

/** An app has one key at a time: the term that is asked for is the term of all its data. */
export function termForAll(expiresAt: string | null | undefined): string {
  const end = expiresAt ? `${dayAndTime(expiresAt).slice(0, 10)} 到期` : '长期有效';
  return `批准后，应用现有的数据授权（${end}）也改为这个期限。`;
}
