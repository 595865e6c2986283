import { createService, type Service } from '#server';
import { entrance, marketForm } from './entrance.ts';
import { createParts, type Parts } from './parts.ts';
import { allRoutes } from './routes/index.ts';
import type { Settings } from './settings.ts';
import { STATUSES } from './statuses.ts';

/** The market: everybody's account, the apps that people publish, and the way to the services behind it. */
export function createMarket(settings: Settings): Service & { parts: Parts } {
  const parts = createParts(settings);
  const service = createService({
    ...entrance(settings),
    routes: allRoutes(parts),
    envelope: marketForm(settings.corsOrigin),
    statuses: STATUSES,
  });
  return { ...service, parts };
}
