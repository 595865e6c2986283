import type { AppManifest } from '#contracts/apps';
import type { DataScope } from '#contracts/dataauth';
import { accessOf, buildScopes } from '../../cards/data-words.ts';
import { declaredRows, grantedBeside } from '../config/permissions.ts';
import { declaredScopes, type ScopeRow, scopeText } from '../data-scopes.ts';
import type { KeyData } from './records.ts';

/** One tick in the form for a data key. */
export interface DeclaredScopeRow extends ScopeRow {
  id: string;
}

/** What an app can ask for: what its manifest declares, else to read everything. */
export function declaredScopeRows(manifest: AppManifest | null): { rows: DeclaredScopeRow[]; fallback: boolean } {
  const declared = declaredScopes(manifest?.requestedScopes);
  const all: ScopeRow = { system: '*', deviceType: '*', dataDomains: ['*'], access: 'read' };
  const rows = (declared.length ? declared : [all]).map(
    ({ system, deviceType, dataDomains, access: declaredAccess }) => {
      const access = accessOf(dataDomains, declaredAccess);
      return { id: [system, deviceType, access, ...dataDomains].join('|'), system, deviceType, dataDomains, access };
    },
  );
  return { rows, fallback: declared.length === 0 };
}

/** What the app's key opens besides. It stays in every further request, whose key takes the place of this one. */
export function grantedScopes(manifest: AppManifest | null, key: KeyData | undefined): DataScope[] {
  return key ? buildScopes(grantedBeside(declaredRows(manifest?.requestedScopes), key)) : [];
}

export const scopeRowLabel = (row: ScopeRow): string => scopeText(row);
