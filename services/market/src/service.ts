import { createService, type Service } from '#server';
import { entrance, STATUSES, serviceForm } from './entrance.ts';
import { createParts, type Parts } from './parts.ts';
import { allRoutes } from './routes/index.ts';
import type { Settings } from './settings.ts';

/** The market: everybody's account, the apps that people publish, and the way to the services behind it. */
export function createMarket(settings: Settings): Service & { parts: Parts } {
  const parts = createParts(settings);
  const service = createService({
    ...entrance(settings),
    routes: allRoutes(parts),
    envelope: serviceForm(settings.corsOrigin),
    statuses: STATUSES,
    server: { maxHeaderSize: MOST_HEADERS, requestTimeout: LONGEST_UPLOAD_MS },
  });
  return { ...service, parts };
}

/** The client's installers pass through here, their notes in a header, perhaps over a slow line. */
const MOST_HEADERS = 64 << 10;
const LONGEST_UPLOAD_MS = 6 * 3_600_000;
