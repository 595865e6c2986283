/*
 * Reads and sets the workspace folder and lists its files through calls declared beside the
 * sessions.
 */
import * as calls from '#contracts/sessions';
import { askGateway } from '../gateway.ts';

export const workspaceChoice = () => askGateway(calls.workspaceChoice);
export const chooseWorkspace = (folder: string) => askGateway(calls.chooseWorkspace, {}, { path: folder });
export const workspaceFiles = () => askGateway(calls.listWorkspace);
