/** An engine's catalogue with some devices of each system at each station: `{ STA: { BAS: 2 } }`. */
export function engineTree(stations: Record<string, Record<string, number>>): object[] {
  // Each system gets exactly one subsystem, which holds all its devices.
  const locations = Object.entries(stations).map(([station, systems]) => ({
    code: station,
    name: `${station}站`,
    systems: Object.entries(systems).map(([system, count]) => ({
      code: system,
      name: `${system}系统`,
      subSystems: [{ code: `${system}-1`, name: '一类', devices: devicesOf(`${station}-${system}`, count) }],
    })),
  }));
  // All stations belong to one line, however many are asked for.
  return [{ code: 'L1', name: '一号线', locations }];
}

/**
 * Numbers start at 1 and only the first device is online: `STA-BAS` with 2 gives `STA-BAS-1`
 * online and `STA-BAS-2` offline.
 */
function devicesOf(place: string, count: number): object[] {
  return Array.from({ length: count }, (_, at) => ({
    code: `${place}-${at + 1}`,
    name: `${at + 1}号`,
    online: at === 0,
  }));
}
