import type { ArtifactInput } from '../artifacts/artifact-records.ts';

/** A file that a text can refer to. */
export type ArtifactReference = ArtifactInput & { id: string };

/**
 * Finds an artifact by its path, file name, id or gateway address. Of two files with one name the first in the list is
 * meant, unless the text names the folder too.
 */
export function artRefResolver(list: ArtifactInput[]): (reference: string) => ArtifactReference | undefined {
  const known = new Map<string, { order: number; artifact: ArtifactReference }>();
  for (const artifact of list.filter(hasId)) {
    for (const name of namesOf(artifact)) {
      const key = name.toLowerCase();
      if (key && !known.has(key)) known.set(key, { order: known.size, artifact });
    }
  }
  return (reference) => {
    const name = refKey(reference).toLowerCase();
    if (!name) return undefined;
    return (known.get(name) ?? longerPaths(name, known))?.artifact;
  };
}

function hasId(artifact: ArtifactInput): artifact is ArtifactReference {
  return Boolean(artifact.id);
}

function namesOf(artifact: ArtifactReference): string[] {
  const path = refKey(artifact.relPath ?? '');
  const file = path.split('/').at(-1)!;
  const address = `artifacts/${artifact.id}`;
  const name = refKey(artifact.name ?? '') || file;
  return [path, file, name, artifact.id, address, `${address}/preview`, `${address}/content`];
}

/** A reference that goes on to the left of a known path, as an absolute one does. */
function longerPaths<Entry extends { order: number }>(name: string, known: Map<string, Entry>): Entry | undefined {
  let first: Entry | undefined;
  for (let slash = name.indexOf('/'); slash >= 0; slash = name.indexOf('/', slash + 1)) {
    const end = name.slice(slash + 1);
    const entry = end.includes('/') ? known.get(end) : undefined;
    if (entry && (!first || entry.order < first.order)) first = entry;
  }
  return first;
}

function refKey(path: string): string {
  return path.trim().replaceAll('\\', '/').replace(/^\.\//, '').replace(/^\/+/, '');
}
