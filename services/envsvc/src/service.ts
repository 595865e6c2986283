import { createService, type Service } from '#server';
import { entrance, STATUSES, serviceForm } from './entrance.ts';
import type { Parts } from './parts.ts';
import { allRoutes } from './routes/index.ts';

export function createEnvironmentService(parts: Parts): Service {
  return createService({
    ...entrance(parts.settings),
    routes: allRoutes(parts),
    envelope: serviceForm,
    statuses: STATUSES,
  });
}
