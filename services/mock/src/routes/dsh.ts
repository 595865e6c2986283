/*
 * Opens the workbench or reports its status; only the exact query `fresh=1` passes true to
 * `openWorkbench`.
 */
import { route, routeGroup } from '#server';
import { featureForm } from '../http.ts';
import { openWorkbench, workbenchStatus } from '../settings/workbench.ts';

export const routes = routeGroup({ envelope: featureForm }, [
  route('GET', '/dsh/info', {}, ({ query }) => openWorkbench(query.fresh === '1')),
  route('GET', '/dsh/status', {}, () => workbenchStatus()),
]);
