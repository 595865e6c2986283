/*
 * Turns a JSON ledger of expected stations, systems and their pairs into records of plain texts.
 * `loadBaseline` hands out all of it and `baselineInfo` only its sizes; both go through
 * `readBaseline`, which gives null when no usable pair is left.
 */
import path from 'node:path';
import { asRecord, cachedFile, installPath, readJson, recordsIn, textOf } from '#common';

interface Named {
  code: string;
  name: string;
}

/** What the owner's ledger says each station should have. */
export interface CatalogBaseline {
  file: string;
  note: string;
  stations: Named[];
  systems: Named[];
  cells: { station: string; system: string }[];
}

export function baselineFile(): string {
  const named = process.env.CATALOG_BASELINE_FILE;
  return named ? path.resolve(named) : installPath('config', 'catalog-baseline.json');
}

/** Null without a ledger: then nothing is ever missing. An edited one holds from the next build on. */
export function loadBaseline(): CatalogBaseline | null {
  return readBaseline(baselineFile());
}

export function baselineInfo() {
  const baseline = loadBaseline();
  if (!baseline) return { available: false as const, file: baselineFile() };
  const { file, note, stations, systems, cells } = baseline;
  return {
    available: true as const,
    file,
    note,
    stations: stations.length,
    systems: systems.length,
    cells: cells.length,
  };
}

const readBaseline = cachedFile((file): CatalogBaseline | null => {
  const found = asRecord(readJson<unknown>(file, null));
  const stations = namedIn(found.stations);
  const systems = namedIn(found.systems);
  // Without a list of cells each station is taken to have each system, so 2 stations and 3 systems
  // make 6 cells. An empty list is still a list: it yields no cells, and the ledger then counts as
  // absent.
  const cells = Array.isArray(found.cells)
    ? recordsIn(found.cells).map(({ station, system }) => ({ station: textOf(station), system: textOf(system) }))
    : stations.flatMap((station) => systems.map((system) => ({ station: station.code, system: system.code })));
  const whole = cells.filter(({ station, system }) => station && system);
  return whole.length > 0 ? { file, note: textOf(found.note), stations, systems, cells: whole } : null;
});

/**
 * An entry without a code is dropped, because cells refer to codes; one without a name stays.
 */
function namedIn(list: unknown): Named[] {
  return recordsIn(list)
    .map(({ code, name }) => ({ code: textOf(code), name: textOf(name) }))
    .filter(({ code }) => code);
}
