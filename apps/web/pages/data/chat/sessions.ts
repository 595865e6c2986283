/*
 * Reads and changes sessions and their folders through the gateway. Nearly all functions just fill
 * in a call of the contract and return its reply; the export names its path itself.
 */
import * as calls from '#contracts/sessions';
import { askGateway, path } from '../gateway.ts';

/** A long session is read from many files. */
const HISTORY_MS = 30_000;

export const loadSessions = (limit: number, q = '', signal?: AbortSignal) =>
  askGateway(calls.listSessions, {}, { limit, q }, { signal });
/**
 * `signal` lets a caller give up a history before the 30 seconds are over.
 */
export const sessionHistory = (id: string, signal?: AbortSignal) =>
  askGateway(calls.replaySession, { id }, null, { timeoutMs: HISTORY_MS, signal });
export const sessionArtifacts = (id: string) => askGateway(calls.sessionArtifacts, { id });
export const renameSession = (id: string, title: string) => askGateway(calls.renameSession, { id }, { title });
export const deleteSession = (id: string) => askGateway(calls.deleteSession, { id });
/**
 * The session goes into the address values and the folder into what is sent; both are strings, so
 * the type check won't notice a swap.
 */
export const moveSession = (id: string, folderId: string) => askGateway(calls.fileSession, { id }, { folderId });

/** The session as a file for the user: the reply's body is its content. */
export const exportedSession = (id: string) => askGateway(path`/sessions/${id}/export`, { timeoutMs: HISTORY_MS });

export const createFolder = (name: string) => askGateway(calls.createFolder, {}, { name });
export const renameFolder = (id: string, name: string) => askGateway(calls.renameFolder, { id }, { name });
export const dissolveFolder = (id: string) => askGateway(calls.deleteFolder, { id });
