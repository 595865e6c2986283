import { describeError } from '#common';
import type { ArtifactRecord } from '#contracts/chat';
import type { TurnEvent } from '#contracts/turns';
import {
  ARTIFACT_SOURCE_LABEL,
  buildTurnRecord,
  type ChangedFile,
  createArtifactCollector,
  createChangeWatcher,
  createWorkspaceWatcher,
  saveTurnRecord,
} from './watchers.ts';

/** Follows what one turn leaves in the workspace. Whatever fails here costs a record, never the turn. */
export interface TurnOutcomes {
  /** Notes how the workspace looks. Call it just before the agent starts. */
  begin(): void;
  /** The files that an event reveals. */
  observe(event: TurnEvent): ArtifactRecord[];
  /** After the agent has ended: the files that no event spoke of. */
  sweep(): ArtifactRecord[];
  /** All files of the turn, in their final order and with their final ids. */
  artifacts(): ArtifactRecord[];
  /** Keeps what changed in text files, and gives the number of changed files. */
  saveChanges(sessionId: string): number;
}

export function sourceLabel(source: ArtifactRecord['source']): string {
  return ARTIFACT_SOURCE_LABEL[source] ?? '生成';
}

/** `turnId` is the id of the stored answer, 0 when it could not be stored. */
export function watchOutcomes(turnId: number, workspace: string): TurnOutcomes {
  const collector = createArtifactCollector({ messageId: turnId });
  const files = createWorkspaceWatcher({ workspace });
  const texts = createChangeWatcher({ workspace });
  let textsKept = false;
  let changed: ChangedFile[] = [];

  function sweep(): ArtifactRecord[] {
    const found = files.stop();
    warnAll('工作区兜底', found.warnings);
    if (found.truncated) console.warn('[davudov] 工作区条目超过上限，本轮兜底只覆盖前一部分');
    changed = found.candidates;
    const added = collector.addWorkspace(found.artifacts);
    if (added.length) {
      const counts = `对比 ${found.changed} 个变化文件，用时 ${found.ms}ms`;
      console.log(`[davudov] 工作区兜底：本轮新增 ${added.length} 个成果（${counts}）`);
    }
    return added;
  }

  function saveChanges(sessionId: string): number {
    const found = texts.stop({ candidates: changed });
    warnAll('改动快照', found.warnings);
    if (!found.files.length) return 0;
    const record = buildTurnRecord({ sessionId, turnId, files: found.files });
    const saved = saveTurnRecord({ sessionId, turnId, record });
    if (saved.ok) {
      const counts = `${saved.bytes} 字节，用时 ${found.ms}ms，裁剪 ${saved.pruned.removed} 轮`;
      console.log(`[davudov] 改动快照：本轮 ${found.files.length} 个文件（${counts}）`);
    } else console.warn(`[davudov] 改动快照落盘失败（不影响对话）：${saved.error}`);
    return found.files.length;
  }

  return {
    begin: () =>
      attempt('改动快照失败', undefined, () => {
        const { entries } = files.start();
        const kept = texts.start({ entries });
        textsKept = kept.ok;
        warnAll('改动快照', kept.warnings);
      }),
    observe: (event) => attempt('成果采集失败', [], () => revealed(collector, event)),
    sweep: () => attempt('工作区兜底失败', [], sweep),
    artifacts: () =>
      attempt('成果采集失败', [], () => {
        warnAll('成果采集', collector.warnings());
        return collector.finalize(turnId);
      }),
    saveChanges: (sessionId) =>
      textsKept && turnId && sessionId ? attempt('改动快照失败', 0, () => saveChanges(sessionId)) : 0,
  };
}

function revealed(collector: ReturnType<typeof createArtifactCollector>, event: TurnEvent): ArtifactRecord[] {
  if (event.kind === 'agent') return event.files.length ? collector.addSubagent(event.files) : [];
  if (event.kind === 'tool' && event.name === 'present') return collector.observePresent(event);
  const record = collector.observe(event);
  return record ? [record] : [];
}

function attempt<T>(what: string, otherwise: T, action: () => T): T {
  try {
    return action();
  } catch (error) {
    console.warn(`[davudov] ${what}（不影响对话）：${describeError(error)}`);
    return otherwise;
  }
}

function warnAll(topic: string, warnings: string[]): void {
  for (const warning of warnings) console.warn(`[davudov] ${topic}：${warning}`);
}
