import { cutUnits, isRecord, textOf } from '#common';
import type { ArtifactRecord, ArtifactSource } from '#contracts/chat';
import type { TurnEvent } from '#contracts/turns';
import { type FileQuestion, type InspectedFile, inspectArtifactFile, type Rejection } from './file-check.ts';
import { ARTIFACT_SOURCE_PRIORITY } from './records.ts';

const DESCRIPTION_MAX = 200;
const MAX_REJECTED = 20;
const MAX_WARNINGS = 5;

/** A file that an event names. */
export interface ArtifactCandidate {
  path: string;
  source: ArtifactSource;
  /** Only of a file that the agent declares as its result. */
  description?: string;
}

/** A declared path may be any path of this machine, which is nothing for a log: it is left out. */
export type RejectedFile = Omit<Rejection, 'ok'> & { source: ArtifactSource; path?: string };

/**
 * Gathers the files of one turn. Whatever registers or upgrades a file gives its record, for the page to show. The same
 * path with other contents is a file of its own.
 */
export interface ArtifactCollector {
  /** A file that the agent wrote, or the full answer behind a shortened one. */
  observe(event: TurnEvent): Promise<ArtifactRecord | null>;
  /** The files that the agent declares as its results. */
  observePresent(event: TurnEvent): Promise<ArtifactRecord[]>;
  addSubagent(paths: string[]): Promise<ArtifactRecord[]>;
  /** Files that have been checked already. */
  addWorkspace(files: InspectedFile[]): ArtifactRecord[];
  /** All files, declared ones first, and numbered in this order: their ids may differ from those of the turn's events. */
  list(): ArtifactRecord[];
  /** The same under the id of the turn's answer, once that is known. */
  finalize(messageId: number): ArtifactRecord[];
  /** Id of the turn's answer, 0 while that is not stored: then no id can be read back. */
  messageId(): number;
  setMessageId(id: number): number;
  size(): number;
  rejected(): RejectedFile[];
  warnings(): string[];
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

export function createArtifactCollector(
  options: Pick<FileQuestion, 'workspace' | 'maxBytes'> & { messageId?: number } = {},
): ArtifactCollector {
  const { workspace, maxBytes } = options;
  const rejected: RejectedFile[] = [];
  const warnings: string[] = [];
  const files = fileList(options.messageId);

  const check = async ({ path, source, description }: ArtifactCandidate): Promise<ArtifactRecord[]> => {
    const inspection = await inspectArtifactFile({ workspace, maxBytes, candidate: path });
    if (inspection.ok) return files.register(inspection.artifact, source, description);
    const { code, message } = inspection;
    const declared = source === 'present';
    if (rejected.length < MAX_REJECTED) rejected.push({ source, code, message, ...(declared ? {} : { path }) });
    if (declared && warnings.length < MAX_WARNINGS) {
      warnings.push(`present 声明里有一个文件未登记（${code}），工作区外/类型不支持/超限都可能`);
    }
    return [];
  };
  const checkAll = async (candidates: ArtifactCandidate[]): Promise<ArtifactRecord[]> => {
    const records: ArtifactRecord[] = [];
    for (const found of candidates) records.push(...(await check(found)));
    return records;
  };

  return {
    async observe(event) {
      const found = artifactCandidateOf(event);
      return (found && found.source !== 'present' && (await check(found))[0]) || null;
    },
    observePresent: (event) => checkAll(artifactCandidatesOf(event).filter(({ source }) => source === 'present')),
    addSubagent: (paths) => checkAll(paths.flatMap((path) => candidate(path, 'subagent'))),
    addWorkspace: (checked) => checked.flatMap((file) => files.register(file, 'workspace')),
    list: files.list,
    finalize(messageId) {
      files.setMessageId(messageId);
      return files.list();
    },
    messageId: files.messageId,
    setMessageId: files.setMessageId,
    size: files.size,
    rejected: () => [...rejected],
    warnings: () => [...warnings],
  };
}

/** The files of a turn, each path once with the same contents. */
function fileList(initialId = 0) {
  /** By path and digest, in the order of arrival. */
  const items = new Map<string, Item>();
  let messageId = initialId;
  let declarations = 0;

  const recordOf = ({ file, source, description }: Item, number: number): ArtifactRecord => ({
    id: `a_${messageId}_${number}`,
    ...file,
    source,
    ...(description ? { description } : {}),
  });

  return {
    size: () => items.size,
    messageId: () => messageId,
    setMessageId(id: number): number {
      if (id > 0 && Number.isFinite(id)) messageId = id;
      return messageId;
    },
    register(file: InspectedFile, source: ArtifactSource, description = ''): ArtifactRecord[] {
      const key = `${file.relPath}|${file.sha256}`;
      const known = items.get(key);
      if (known && ARTIFACT_SOURCE_PRIORITY[source] <= ARTIFACT_SOURCE_PRIORITY[known.source]) return [];
      const item: Item = {
        file,
        source,
        description: description || (known?.description ?? ''),
        arrival: known?.arrival ?? items.size + 1,
        declared: source === 'present' ? ++declarations : 0,
      };
      items.set(key, item);
      return [recordOf(item, item.arrival)];
    },
    list(): ArtifactRecord[] {
      const all = [...items.values()];
      const declared = all.filter((item) => item.declared).sort((a, b) => a.declared - b.declared);
      return [...declared, ...all.filter((item) => !item.declared)].map((item, i) => recordOf(item, i + 1));
    },
  };
}

/** The files that an event names: one that the agent wrote, those that it declares, or a saved answer. */
export function artifactCandidatesOf(event: TurnEvent): ArtifactCandidate[] {
  if (event.kind === 'detail_saved') return candidate(event.path, 'detail');
  if (event.kind !== 'tool') return [];
  const { name, input } = event;
  if (name === 'write' || name === 'edit') return candidate(input.file_path, 'write');
  if (name !== 'present' || !Array.isArray(input.files)) return [];
  return input.files.flatMap((file) =>
    isRecord(file) ? candidate(file.path, 'present', textOf(file.description)) : candidate(file, 'present', ''),
  );
}

export function artifactCandidateOf(event: TurnEvent): ArtifactCandidate | null {
  return artifactCandidatesOf(event)[0] ?? null;
}

function candidate(path: unknown, source: ArtifactSource, description?: string): ArtifactCandidate[] {
  const named = typeof path === 'string' ? path.trim() : '';
  if (!named) return [];
  return [
    {
      path: named,
      source,
      ...(description === undefined ? {} : { description: cutUnits(description, DESCRIPTION_MAX) }),
    },
  ];
}
