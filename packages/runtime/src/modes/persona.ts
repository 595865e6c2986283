import fs from 'node:fs';
import path from 'node:path';
import { modeOf } from './modes.ts';

const FRAGMENT_ID = /^[a-z0-9][a-z0-9-]{0,63}$/;

export interface PersonaRequest {
  root: string;
  /** Empty leaves out the mode's fragment and its skills. */
  mode: string;
  /** Absent means the mode's own skills; an empty list means none. */
  skills?: string[];
}

/** The agent's persona: who it is, how it answers in this mode, and what it knows how to do. */
export function composePersona({ root, mode, skills }: PersonaRequest): string {
  const folder = path.join(root, 'packages', 'runtime');
  const fragment = (kind: string, id: string) => readText(path.join(folder, 'persona', kind, `${id}.md`));
  const wanted = skills ?? (mode ? modeOf(mode).skills : undefined) ?? [];
  const ids = new Set(wanted.map((id) => String(id).trim()).filter((id) => FRAGMENT_ID.test(id)));
  return [
    readText(path.join(folder, 'persona', 'base.md')) ?? readText(path.join(folder, 'persona.md')),
    FRAGMENT_ID.test(mode) ? fragment('modes', mode) : null,
    ...[...ids].map((id) => fragment('skills', id)),
  ]
    .filter(Boolean)
    .join('\n\n');
}

/** A text file, trimmed; null when there is none. */
function readText(file: string): string | null {
  return fs.existsSync(file) ? fs.readFileSync(file, 'utf8').trim() : null;
}
