import type { AppManifest } from '#contracts/apps';
import { accessOf } from '../../cards/data-words.ts';
import { declaredScopes, type ScopeRow, scopeText } from '../data-scopes.ts';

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

export const scopeRowLabel = (row: ScopeRow): string => scopeText(row);
