/*
 * Builds the places of a simulated rail network as a flat list, tied together by `parentId`. The
 * root and the control centre come first, then line by line the line itself, its stations,
 * sections, depot and substation. Parents precede their children, and the catalogue's sums rely on
 * that order.
 */
import type { NetworkNode } from '#contracts/catalog';

/**
 * Taken by position, so a network can have at most three lines; a fourth count would fail on
 * destructuring.
 */
const LINES = [
  ['L1', '一号线', '#007D73'],
  ['L9', '九号线', '#B4541A'],
  ['L11', '十一号线', '#3B5BA9'],
] as const;

const FIRST = ['青', '临', '云', '南', '望', '石', '松', '清', '东', '安'];
/**
 * Nine against ten above: having no common divisor, the pairs repeat only after 90 stations.
 * Number 0 is 青门站, number 10 is 青湖站.
 */
const SECOND = ['门', '湖', '桥', '山', '江', '泉', '林', '苑', '塘'];

/** Lines with their stations, the sections between them, and what a line has besides. `stations` counts line by line. */
export function railNetwork(stations: number[]): NetworkNode[] {
  const network: NetworkNode = { id: 'network', type: 'NETWORK', code: 'NET', name: '示范线网', path: '示范线网' };
  const occ = placeIn(network, 'OCC', 'OCC', '控制中心');
  // Runs on across the lines, so that the second line doesn't repeat the names of the first.
  let named = 0;
  const lines = stations.flatMap((count, at) => {
    const [code, name, color] = LINES[at]!;
    const line: NetworkNode = { ...placeIn(network, 'LINE', code, name), attrs: { color } };
    const stops = Array.from({ length: count }, (_, stop) => stationOf(line, stop, named++));
    // `slice(1)` shifts the index by one, so `before` points at the previous stop: 6 stations give
    // 5 sections.
    const sections = stops.slice(1).map((to, before) => sectionOf(line, stops[before]!, to));
    const depot = { ...placeIn(line, 'DEPOT', `${code}-D1`, `${name}车辆段`), attrs: { verified: at === 0 } };
    return [line, ...stops, ...sections, depot, placeIn(line, 'SUBSTATION', `${code}-S1`, `${name}主变电所`)];
  });
  return [network, occ, ...lines];
}

function placeIn(parent: NetworkNode, type: NetworkNode['type'], code: string, name: string): NetworkNode {
  const id = `${type.toLowerCase()}:${code}`;
  return { id, type, code, name, parentId: parent.id, path: `${parent.path} / ${name}` };
}

function stationOf(line: NetworkNode, stop: number, number: number): NetworkNode {
  const code = `${line.code}-${String(stop + 1).padStart(2, '0')}`;
  const name = `${FIRST[number % FIRST.length]}${SECOND[number % SECOND.length]}站`;
  const structure = stop % 5 === 4 ? 'elevated' : 'underground';
  return { ...placeIn(line, 'STATION', code, name), attrs: { structure, transfer: stop % 8 === 3 } };
}

function sectionOf(line: NetworkNode, from: NetworkNode, to: NetworkNode): NetworkNode {
  const name = `${from.name}—${to.name}`;
  const attrs = { fromStation: from.code, toStation: to.code };
  return { ...placeIn(line, 'SECTION', `${from.code}~${to.code}`, name), attrs };
}
