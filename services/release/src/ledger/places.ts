import path from 'node:path';
import { USUAL_PLATFORM } from './versions.ts';

// Where everything lies in the data folder. Versions in these paths have passed `isValidVersion`.

export const releasesDir = (root: string) => path.join(root, 'releases');
export const releaseFile = (root: string, version: string) => path.join(root, 'releases', `${version}.json`);
export const artifactDir = (root: string, version: string) => path.join(root, 'artifacts', version);
export const artifactFile = (root: string, version: string, file: string) =>
  path.join(root, 'artifacts', version, file);
export const auditFile = (root: string) => path.join(root, 'audit', 'audit.jsonl');
export const stateFile = (root: string) => path.join(root, 'state.json');
export const supersededDir = (root: string, name = '') => path.join(root, 'releases', '_superseded', name);
/** Uploads gather here until they are whole and checked. */
export const incomingDir = (root: string) => path.join(root, 'tmp');

/** What an installer that the service keeps is called. */
export function artifactName(version: string, platform = USUAL_PLATFORM, ending = '.exe'): string {
  return `qz-tarnello-${version}-${platform}${ending}`;
}
