/*
 * Turns nested records into text nodes and prints them as a tree, with one console call for each
 * top-level line. The nodes are built in full before the first print, and `branches` then walks
 * them recursively.
 */
import { recordsIn, textOf } from '#common';

interface Node {
  text: string;
  children: Node[];
}

/** Prints lines, stations, systems, subsystems and devices as a tree, and gives the number of devices. */
export function printDeviceTree(lines: unknown): number {
  let devices = 0;
  const deviceNode = (device: Record<string, unknown>): Node => {
    // Counted while the nodes are built; a device listed under two subsystems counts twice.
    devices++;
    const [model] = recordsIn([device.deviceModel]);
    const state = device.online ? '●在线' : '○离线';
    return {
      text: `设备 ${named(device)} ${state}${model ? `［${textOf(model.name ?? model.code)}］` : ''}`,
      children: [],
    };
  };
  const nodes = recordsIn(lines).map((line) => ({
    text: `线路 ${named(line)}`,
    children: recordsIn(line.locations).map((station) => ({
      text: `车站 ${named(station)}${station.online ? '（在线）' : '（离线）'}`,
      children: recordsIn(station.systems).map((system) => ({
        text: `系统 ${named(system)}`,
        children: recordsIn(system.subSystems).map((part) => ({
          text: `子系统 ${textOf(part.name)}`,
          children: recordsIn(part.devices).map(deviceNode),
        })),
      })),
    })),
  }));
  for (const [at, { text, children }] of nodes.entries()) {
    // With 3 lines the first two get a rail down to the next one, and the last gets a blank.
    const rail = at < nodes.length - 1 ? '│' : ' ';
    console.log([text, ...branches(children, `  ${rail} `)].join('\n'));
  }
  return devices;
}

function named({ code, name }: Record<string, unknown>): string {
  return `${textOf(code)} ${textOf(name)}`;
}

/**
 * The prefix grows by three characters per level. Below a last node it grows by blanks, so no rail
 * hangs under `└`. An empty list ends the recursion.
 */
function branches(nodes: Node[], prefix: string): string[] {
  return nodes.flatMap(({ text, children }, at) => {
    const isLast = at === nodes.length - 1;
    return [`${prefix}${isLast ? '└' : '├'} ${text}`, ...branches(children, `${prefix}${isLast ? ' ' : '│'}  `)];
  });
}
