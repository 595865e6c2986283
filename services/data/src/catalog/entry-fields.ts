/*
 * Turns the loose fields of a catalogue request into checked values. Bad input throws a
 * `CatalogError` whose reason names the field at fault. Descriptions and tag lists that are too
 * long are shortened, whereas a name that is too long is refused.
 */
import { cutPoints, isAbsent, Refusal, recordsIn, textOf } from '#common';
import { type CatalogEntry, type CatalogRef, ENTRY_KINDS, SENSITIVITIES } from '#contracts/data-service';

type CatalogFault =
  | 'bad_system'
  | 'bad_name'
  | 'bad_kind'
  | 'bad_sensitivity'
  | 'bad_tags'
  | 'bad_refs'
  | 'duplicate_entry'
  | 'not_found'
  | 'archived'
  | 'not_published';

export class CatalogError extends Refusal<CatalogFault> {
  override readonly name = 'CatalogError';
}

const MAX_TAGS = 12;

/** The two fields that tell an entry from the others. */
export function identityOf(input: Record<string, unknown>): Pick<CatalogEntry, 'system' | 'name'> {
  const [system, name] = [textOf(input.system), textOf(input.name)];
  if (!/^[A-Za-z0-9-]{2,24}$/.test(system)) throw new CatalogError('bad_system', 'system 需 2-24 位字母/数字/短横线');
  // `cutPoints` returns a shorter text when the name is over the limit, so a difference means too
  // long: 64 characters pass and 65 don't.
  if (name.length < 2 || cutPoints(name, 64) !== name) throw new CatalogError('bad_name', 'name 需 2-64 字');
  return { system, name };
}

export function describedBy(given: unknown): string {
  return cutPoints(textOf(given), 500);
}

export function kindOf(given: unknown): CatalogEntry['kind'] {
  // Letter case doesn't matter, and empty text means `device`.
  const kind = ENTRY_KINDS.find((one) => one === (textOf(given).toLowerCase() || 'device'));
  return kind ?? refuse('bad_kind', 'kind 只能是 device/point/capability/dataset');
}

export function sensitivityOf(given: unknown): CatalogEntry['sensitivity'] {
  const sensitivity = SENSITIVITIES.find((one) => one === (textOf(given).toUpperCase() || 'P2'));
  return sensitivity ?? refuse('bad_sensitivity', 'sensitivity 只能是 P1/P2/P3');
}

export function tagsIn(given: unknown): string[] {
  if (isAbsent(given)) return [];
  if (!Array.isArray(given)) return refuse('bad_tags', 'tags 必须是数组');
  // Blanks and repeats go before the cut, so they take none of the 12 places.
  return [...new Set(given.map(textOf).filter(Boolean))].slice(0, MAX_TAGS);
}

export function referencesIn(given: unknown): CatalogRef[] {
  if (isAbsent(given)) return [];
  if (!Array.isArray(given)) return refuse('bad_refs', 'refs 必须是数组');
  // Unknown keys are dropped, then references with nothing left: `{ deviceCode: ' P1 ', other: 1
  // }` becomes `{ deviceCode: 'P1' }`, and `{}` disappears.
  return recordsIn(given)
    .map((ref) =>
      Object.fromEntries(
        ['connectorId', 'deviceCode', 'capabilityId']
          .map((name) => [name, textOf(ref[name])])
          .filter(([, value]) => value),
      ),
    )
    .filter((ref) => Object.keys(ref).length > 0);
}

function refuse(fault: CatalogFault, message: string): never {
  throw new CatalogError(fault, message);
}
