import type { WorkspaceChoice, WorkspaceEntry } from '#contracts/sessions';
import type { Reply } from '#kit';
import { askGateway } from '../gateway.ts';

/** The folder that the agent works in. */
export function workspaceChoice(): Promise<Reply<WorkspaceChoice>> {
  return askGateway('/workspace');
}

export function chooseWorkspace(folder: string): Promise<Reply<{ path: string }>> {
  return askGateway('/workspace', { body: { path: folder } });
}

/** Folders first. */
export function workspaceFiles(): Promise<Reply<{ entries: WorkspaceEntry[] }>> {
  return askGateway('/workspace/files');
}
