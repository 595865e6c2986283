import type { ArtifactRecord } from '#contracts/chat';

/** An artifact as it comes from an event, the history or the page's cache: any field but the id may be missing. */
export type ArtifactInput = Partial<ArtifactRecord>;

/** An artifact as its card shows it. */
export type ArtifactCard = Required<
  Pick<ArtifactRecord, 'id' | 'name' | 'relPath' | 'kind' | 'size' | 'source' | 'description'>
>;

interface Kind {
  label: string;
  badge: string;
  /** Whether the page can show it; the others are only downloaded. */
  preview: boolean;
}

const KINDS: Record<string, Kind> = {
  markdown: { label: 'Markdown', badge: 'MD', preview: true },
  text: { label: '文本', badge: 'TXT', preview: true },
  json: { label: 'JSON', badge: '{ }', preview: true },
  csv: { label: 'CSV', badge: 'CSV', preview: true },
  image: { label: '图片', badge: 'IMG', preview: true },
  pdf: { label: 'PDF', badge: 'PDF', preview: false },
  archive: { label: '压缩包', badge: 'ZIP', preview: false },
  office: { label: 'Office', badge: 'DOC', preview: false },
};

/** Of two records of one file the one with the higher rank stands. */
export const SOURCES: Record<string, { label: string; rank: number }> = {
  present: { label: '交付', rank: 5 },
  write: { label: '生成', rank: 4 },
  subagent: { label: '子智能体', rank: 3 },
  detail: { label: '详版', rank: 2 },
  workspace: { label: '工作区', rank: 1 },
};

export function kindOf(artifact: { kind: string }): Kind {
  return KINDS[artifact.kind] ?? { label: '文件', badge: 'FILE', preview: false };
}

/** One card a file, where the file first appears, with what its best source says. */
export function dedupeArts(list: ArtifactInput[]): ArtifactCard[] {
  const cards = new Map<string, ArtifactCard>();
  for (const artifact of list) {
    if (!artifact.id) continue;
    const card = normArt(artifact, artifact.id);
    const known = cards.get(artKeyOf(card));
    if (!known || rankOf(card) > rankOf(known)) cards.set(artKeyOf(card), card);
  }
  return [...cards.values()];
}

/** Paths of the workspace don't know upper and lower case. */
export function artKeyOf({ relPath, id }: ArtifactCard): string {
  return relPath.toLowerCase() || `id:${id}`;
}

function rankOf({ source }: ArtifactCard): number {
  return SOURCES[source]?.rank ?? 0;
}

function normArt(artifact: ArtifactInput, id: string): ArtifactCard {
  return {
    id,
    name: artifact.name || '成果',
    relPath: artifact.relPath || '',
    kind: artifact.kind || 'text',
    size: artifact.size || 0,
    source: artifact.source || 'write',
    description: artifact.description || '',
  };
}
