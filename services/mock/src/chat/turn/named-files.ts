import fs from 'node:fs';
import path from 'node:path';
import type { TurnEvent } from '#contracts/turns';
import { artifactCandidatesOf, relativeInside, workspaceRootOf } from '../../chat-artifacts.ts';

/** The files that the events of a turn name, by their path in the workspace. */
export interface NamedFiles {
  /** From now on other turns count too, until `end`. */
  begin(): void;
  note(event: TurnEvent): void;
  /** Leaves out the files that changed because of another turn, as far as the events of both tell. */
  withoutForeign<T extends { relPath: string }>(changed: T[]): T[];
  /** The files that the turn's own tools wrote and that are still there. */
  written(): { relPath: string; size: number }[];
  end(): void;
}

/** The turns at work right now. They share the workspace, and each would take the files of all others for its own. */
const atWork = new Set<{ foreign: Set<string> }>();

export function namedFiles(workspace: string): NamedFiles {
  const turn = { foreign: new Set<string>() };
  const own = new Set<string>();
  const written = new Set<string>();
  return {
    begin: () => void atWork.add(turn),
    note(event) {
      for (const { path: named, source } of namedBy(event)) {
        const relPath = placeOf(workspace, named);
        own.add(relPath);
        if (source === 'write') written.add(relPath);
        for (const other of atWork) if (other !== turn) other.foreign.add(relPath);
      }
    },
    withoutForeign: (changed) => changed.filter(({ relPath }) => own.has(relPath) || !turn.foreign.has(relPath)),
    written: () =>
      [...written].flatMap((relPath) => {
        const stat = fs.statSync(path.join(workspace, relPath), { throwIfNoEntry: false });
        return stat?.isFile() ? [{ relPath, size: stat.size }] : [];
      }),
    end: () => void atWork.delete(turn),
  };
}

function namedBy(event: TurnEvent): { path: string; source: string }[] {
  if (event.kind === 'agent') return event.files.map((file) => ({ path: file, source: 'subagent' }));
  return artifactCandidatesOf(event);
}

/** As a snapshot of the workspace names the file, which follows no links. Empty for one outside. */
function placeOf(workspace: string, named: string): string {
  const { root, real } = workspaceRootOf(workspace);
  const target = path.resolve(root, named);
  const found = fs.existsSync(target) ? fs.realpathSync(target) : target;
  return relativeInside(real, found) ?? relativeInside(root, found) ?? '';
}
