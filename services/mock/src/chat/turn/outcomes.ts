import { describeError } from '#common';
import type { ArtifactRecord } from '#contracts/chat';
import type { ToolEvent, TurnEvent } from '#contracts/turns';
import { createArtifactCollector } from '../../chat-artifacts.ts';
import { buildTurnRecord, createChangeWatcher, saveTurnRecord } from '../../chat-change-snapshots.ts';
import { type ChangedFile, createWorkspaceWatcher } from '../../chat-workspace-diff.ts';
import { withChatStore } from '../../store/index.ts';
import { namedFiles } from './named-files.ts';

/** Follows what one turn leaves in the workspace. Whatever fails here costs a record, never the turn. */
export interface TurnOutcomes {
  /** Notes how the workspace looks. Call it just before the agent starts. */
  begin(): Promise<void>;
  /** Looks for the files that an event reveals. */
  observe(event: TurnEvent): void;
  /** After the agent has ended: finds the files that no event spoke of. */
  sweep(): Promise<void>;
  /** All files of the turn, in their final order and with their final ids. */
  artifacts(): ArtifactRecord[];
  /** Keeps what changed in text files, and gives the number of changed files. */
  saveChanges(sessionId: string): Promise<number>;
}

/** `turnId` is the id of the stored answer, 0 when it could not be stored. `show` gets each file as it is found. */
export function watchOutcomes(
  turnId: number,
  workspace: string,
  show: (artifact: ArtifactRecord) => void,
): TurnOutcomes {
  const collector = createArtifactCollector({ messageId: turnId });
  const files = createWorkspaceWatcher({ workspace });
  const texts = createChangeWatcher({ workspace });
  const named = namedFiles(workspace);
  /** Until a call has ended, the file that it writes is missing or still the old one. */
  const openCalls = new Map<string, ToolEvent>();
  const shown = new Map<string, ArtifactRecord>();
  /** The events are looked through one after another. */
  let looking = Promise.resolve();
  let textsKept = false;
  let changed: Pick<ChangedFile, 'relPath' | 'size'>[] = [];

  function observe(event: TurnEvent): void {
    if (event.kind === 'tool' && event.callId) openCalls.set(event.callId, event);
    else if (event.kind !== 'tool_result') look(event);
    else {
      const call = openCalls.get(event.callId);
      openCalls.delete(event.callId);
      // A write that failed left nothing; of several declared files only one may have been wrong.
      if (call && (event.status === 'completed' || call.name === 'present')) look(call);
    }
  }

  function look(event: TurnEvent): void {
    named.note(event);
    looking = looking.then(() => attempt('成果采集失败', undefined, async () => publish(await revealedBy(event))));
  }

  async function revealedBy(event: TurnEvent): Promise<ArtifactRecord[]> {
    if (event.kind === 'agent') return collector.addSubagent(event.files);
    if (event.kind === 'tool' && event.name === 'present') return collector.observePresent(event);
    const record = await collector.observe(event);
    return record ? [record] : [];
  }

  /** The turn is stored at its end, but its files can be opened as soon as the page knows of them. */
  async function publish(records: ArtifactRecord[]): Promise<void> {
    if (!records.length) return;
    for (const record of records) shown.set(record.id, record);
    if (turnId) {
      await withChatStore('成果登记', '成果登记失败（不影响对话）', (store) =>
        store.setMessageArtifacts(turnId, [...shown.values()]),
      );
    }
    records.forEach(show);
  }

  async function sweep(): Promise<void> {
    for (const call of openCalls.values()) look(call); // cut off with the agent
    await looking;
    warnAll('成果采集', collector.warnings());
    const found = await files.stop();
    warnAll('工作区兜底', found.warnings);
    if (found.truncated) console.warn('[davudov] 工作区条目超过上限，本轮兜底只覆盖前一部分');
    changed = allChanged(named.withoutForeign(found.candidates));
    const added = collector.addWorkspace(named.withoutForeign(found.artifacts));
    if (added.length) {
      const counts = `对比 ${changed.length} 个变化文件，用时 ${found.ms}ms`;
      console.log(`[davudov] 工作区兜底：本轮新增 ${added.length} 个成果（${counts}）`);
    }
    await publish(added);
  }

  /** In a large workspace the snapshots lack some of the files that the turn's own tools have written. */
  function allChanged(found: typeof changed): typeof changed {
    const known = new Set(found.map(({ relPath }) => relPath));
    return [...found, ...named.written().filter(({ relPath }) => !known.has(relPath))];
  }

  async function saveChanges(sessionId: string): Promise<number> {
    const found = await texts.stop({ candidates: changed });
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
      attempt('改动快照失败', undefined, async () => {
        named.begin();
        const kept = await texts.start(await files.start());
        warnAll('改动快照', kept.warnings);
        textsKept = kept.ok;
      }),
    observe,
    sweep: () => attempt('工作区兜底失败', undefined, sweep).finally(named.end),
    artifacts: () => collector.finalize(turnId),
    saveChanges: async (sessionId) =>
      textsKept && turnId && sessionId ? attempt('改动快照失败', 0, () => saveChanges(sessionId)) : 0,
  };
}

function attempt<T>(what: string, otherwise: T, action: () => Promise<T>): Promise<T> {
  return action().catch((error) => {
    console.warn(`[davudov] ${what}（不影响对话）：${describeError(error)}`);
    return otherwise;
  });
}

function warnAll(topic: string, warnings: string[]): void {
  for (const warning of warnings) console.warn(`[davudov] ${topic}：${warning}`);
}
