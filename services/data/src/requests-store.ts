import path from 'node:path';
import {
  appendLine,
  eachTextLine,
  installPath,
  parseRecord,
  readLines,
  replaceFile,
  setAside,
  withFileLock,
} from '#common';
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
  const file = requestsFile();
  withFileLock(file, () => appendLine(file, request));
}

/** Changes a request and gives it back; null when there is none with this id. Another service may use the same list. */
export function updateRequest(id: string, patch: Partial<DataRequest>): DataRequest | null {
  const file = requestsFile();
  return withFileLock(file, () => {
    const requests = readLines<DataRequest>(file);
    const updatedAt = Date.now();
    const after = requests.map((request) => (request.id === id ? { ...request, ...patch, updatedAt } : request));
    const updated = after.findLast((request) => request.id === id);
    if (!updated) return null;
    if (eachTextLine(file).some((line) => !parseRecord(line))) setAside(file); // what can't be read here, a person may
    replaceFile(file, after.map((request) => `${JSON.stringify(request)}\n`).join(''));
    return updated;
  });
}
