import { cutUnits, isRecord, textOf } from '#common';
import type { ArtifactRecord, ArtifactSource } from '#contracts/chat';
import { ARTIFACT_SOURCE_LABEL } from '#contracts/outcomes';
import type { TurnEvent } from '#contracts/turns';
import { type InspectedFile, inspectArtifactFile } from './file-check.ts';

/** A file that shows up more than once keeps the source that says most about it. */
const ARTIFACT_SOURCE_PRIORITY: Record<ArtifactSource, number> = {
  present: 5,
  write: 4,
  subagent: 3,
  detail: 2,
  workspace: 1,
};

/** In the user's words. A record of an earlier version may name no source, or one that is gone. */
export function sourceLabel(source: ArtifactSource): string {
  return ARTIFACT_SOURCE_LABEL[source] ?? '生成';
}

const DESCRIPTION_MAX = 200;
const MAX_WARNINGS = 5;

/** Gathers the files of one turn. Whatever registers, rewrites or upgrades a file gives its record, for the page to show. */
export interface ArtifactCollector {
  /**
   * The files that an event reveals: those that the agent or a sub-agent wrote, those that it declares as its results,
   * and the full answer behind a shortened one.
   */
  observe(event: TurnEvent): Promise<ArtifactRecord[]>;
  /** Files that have been checked already. */
  addWorkspace(files: InspectedFile[]): ArtifactRecord[];
  /** All files, declared ones first. Each keeps the id that it was first shown with, so that an open card stays right. */
  list(): ArtifactRecord[];
  warnings(): string[];
}

interface Candidate {
  path: string;
  source: ArtifactSource;
  description: string;
}

interface Item {
  file: InspectedFile;
  source: ArtifactSource;
  description: string;
  /** Position among all files that have shown up, from 1. */
  arrival: number;
  /** Position among the declared files, from 1; 0 for the others. */
  declared: number;
}

/** `messageId` is the id of the turn's answer, 0 when that is not stored: then no id can be read back. */
export function createArtifactCollector({ messageId }: { messageId: number }): ArtifactCollector {
  /** By path, in the order of arrival. */
  const items = new Map<string, Item>();
  const warnings: string[] = [];
  let declarations = 0;

  const recordOf = ({ file, source, description, arrival }: Item): ArtifactRecord => ({
    id: `a_${messageId}_${arrival}`,
    ...file,
    source,
    ...(description ? { description } : {}),
  });

  /** A file that is written again keeps its place: its id leads to the new contents, the old ones are gone. */
  const register = (file: InspectedFile, source: ArtifactSource, description = ''): ArtifactRecord[] => {
    const known = items.get(file.relPath);
    const better = !known || ARTIFACT_SOURCE_PRIORITY[source] > ARTIFACT_SOURCE_PRIORITY[known.source];
    if (!better && file.sha256 === known.file.sha256) return [];
    const item: Item = {
      file,
      source: better ? source : known.source,
      description: description || (known?.description ?? ''),
      arrival: known?.arrival ?? items.size + 1,
      declared: known?.declared || (source === 'present' ? ++declarations : 0),
    };
    items.set(file.relPath, item);
    return [recordOf(item)];
  };

  const check = async ({ path, source, description }: Candidate): Promise<ArtifactRecord[]> => {
    const inspection = await inspectArtifactFile({ candidate: path });
    if (inspection.ok) return register(inspection.artifact, source, description);
    if (source === 'present' && warnings.length < MAX_WARNINGS) {
      // A declared path may be any path of this machine, which is nothing for a log.
      warnings.push(`present 声明里有一个文件未登记（${inspection.code}），工作区外/类型不支持/超限都可能`);
    }
    return [];
  };

  return {
    async observe(event) {
      const records: ArtifactRecord[] = [];
      for (const found of candidatesIn(event)) records.push(...(await check(found)));
      return records;
    },
    addWorkspace: (files) => files.flatMap((file) => register(file, 'workspace')),
    list() {
      const all = [...items.values()];
      const declared = all.filter((item) => item.declared).sort((a, b) => a.declared - b.declared);
      return [...declared, ...all.filter((item) => !item.declared)].map(recordOf);
    },
    warnings: () => warnings,
  };
}

function candidatesIn(event: TurnEvent): Candidate[] {
  if (event.kind === 'detail_saved') return candidate(event.path, 'detail');
  if (event.kind === 'agent') return event.files.flatMap((file) => candidate(file, 'subagent'));
  if (event.kind !== 'tool') return [];
  const { name, input } = event;
  if (name === 'write' || name === 'edit') return candidate(input.file_path, 'write');
  if (name !== 'present' || !Array.isArray(input.files)) return [];
  return input.files.flatMap((file) =>
    isRecord(file) ? candidate(file.path, 'present', textOf(file.description)) : candidate(file, 'present'),
  );
}

function candidate(path: unknown, source: ArtifactSource, description = ''): Candidate[] {
  if (typeof path !== 'string' || !path.trim()) return [];
  return [{ path, source, description: cutUnits(description, DESCRIPTION_MAX) }];
}
