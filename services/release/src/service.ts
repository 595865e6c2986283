import type { KeyObject } from 'node:crypto';
import { createService, type Service } from '#server';
import { entrance, STATUSES, serviceForm } from './entrance.ts';
import { createParts } from './parts.ts';
import { allRoutes } from './routes/index.ts';
import type { Settings } from './settings.ts';

/** The road of the client's installer, from a development build to a published release. */
export function createReleaseService(settings: Settings, trustKey: KeyObject | null): Service {
  const parts = createParts(settings, trustKey);
  return createService({
    ...entrance,
    routes: allRoutes(parts),
    envelope: serviceForm,
    statuses: STATUSES,
    server: { maxHeaderSize: MOST_HEADERS, requestTimeout: LONGEST_UPLOAD_MS },
  });
}

/** An upload's notes and changes travel in a header. */
const MOST_HEADERS = 64 << 10;

/** An installer may come over a slow line. */
const LONGEST_UPLOAD_MS = 6 * 3_600_000;
