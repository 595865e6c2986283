import path from 'node:path';
import { appendLine, eachTextLine, installPath, parseRecord, readLines, replaceFile, setAside } from '#common';
import type { DataRequest } from '#contracts/data-service';

/** Where the users' requests lie: the same place for every data folder, unless `DATA_REQUESTS_FILE` names another. */
function requestsFile(): string {
  const named = process.env.DATA_REQUESTS_FILE;
  return named ? path.resolve(named) : installPath('var', 'data', 'requests.jsonl');
}

/** Oldest first. */
export function listRequests(): DataRequest[] {
  return readLines<DataRequest>(requestsFile());
}

export function addRequest(request: DataRequest): void {
  appendLine(requestsFile(), request);
}

/** Changes a request and gives it back; null when there is none with this id. */
export function updateRequest(id: string, patch: Partial<DataRequest>): DataRequest | null {
  const file = requestsFile();
  let updated: DataRequest | null = null;
  const requests = listRequests().map((request) => {
    if (request.id !== id) return request;
    updated = { ...request, ...patch, updatedAt: Date.now() };
    return updated;
  });
  if (!updated) return null;
  if (eachTextLine(file).some((line) => !parseRecord(line))) setAside(file); // what can't be read here, a person may
  replaceFile(file, requests.map((request) => `${JSON.stringify(request)}\n`).join(''));
  return updated;
}
