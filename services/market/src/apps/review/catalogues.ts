import path from 'node:path';
import { asRecord, headerText, isRecord, readJson, readLines, recordsIn, textOf } from '#common';
import { askService } from '#contracts/ask-service';
import type { Unchecked } from '#contracts/call';
import { type CatalogSystems, catalogSystems } from '#contracts/catalog-views';
import { appGrant } from '#contracts/data-service';
import type { DataGrant, DataScope } from '#contracts/dataauth';
import type { Settings } from '../../settings.ts';

/** Where the review looks up what apps may do. It keeps nothing: what was revoked counts at once. */
export type Catalogues = Settings['review'];

const ASK_MS = 3000;
const SYSTEMS_MS = 2500;

/** The capabilities that apps may ask for; null when no catalogue can be read, which isn't an empty one. */
export function approvedCapabilities({ capabilityFiles }: Pick<Catalogues, 'capabilityFiles'>): Set<string> | null {
  for (const file of capabilityFiles) {
    const { capabilities } = asRecord(readJson<unknown>(file, null));
    if (Array.isArray(capabilities)) return new Set(capabilities.map((entry) => textOf(asRecord(entry).id ?? entry)));
  }
  return null;
}

interface GrantedScopes {
  scopes: DataScope[];
  source: 'data-service' | 'local-file';
  /** Why the data service couldn't say. */
  error: string | null;
}

/** The data that an app may read. */
export async function dataScopesOf(
  { grantsBase, internalToken, grantsFolder }: Omit<Catalogues, 'capabilityFiles' | 'catalogBase'>,
  appId: string,
): Promise<GrantedScopes> {
  if (!grantsBase) {
    const lines = readGrants(path.join(grantsFolder, 'grants.jsonl'));
    const grant = lines.findLast((line) => line.appId === appId);
    const scopes = grant && grant.status !== 'revoked' ? scopesIn(grant.dataScopes) : [];
    return { scopes, source: 'local-file', error: null };
  }
  const reply = await askService(grantsBase, appGrant, { appId }, null, {
    headers: { 'x-data-internal': headerText(internalToken) },
    timeoutMs: ASK_MS,
    redirect: 'manual', // the token is for this one address
  });
  const { code, reason } = asRecord(reply.json);
  if (reply.ok && code === 0) return { scopes: scopesIn(reply.data?.dataScopes), source: 'data-service', error: null };
  return { scopes: [], source: 'data-service', error: reply.detail || textOf(reason) || `HTTP ${reply.status}` };
}

/** The systems of which the data catalogue knows; null when it can't be asked. */
export async function knownSystems({ catalogBase }: Pick<Catalogues, 'catalogBase'>): Promise<string[] | null> {
  const { ok, json } = await askService(catalogBase, catalogSystems, {}, {}, { timeoutMs: SYSTEMS_MS });
  if (!ok || !isRecord(json)) return null;
  const told: Unchecked<CatalogSystems> = asRecord(json.data ?? json);
  if (told.available === false) return null; // it can't see the systems itself just now
  return recordsIn(told.rows).map(({ code }) => textOf(code));
}

function readGrants(file: string): DataGrant[] {
  try {
    return readLines<DataGrant>(file);
  } catch {
    return [];
  }
}

const scopesIn = (scopes: unknown) => recordsIn(scopes) as DataScope[];
