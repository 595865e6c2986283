import path from 'node:path';
import { createCapabilityService, seedDemoAuthz, TEMPLATE_PUMP } from '#capability';
import { getAuditLog } from './audit-log.ts';

const SHIPPED_CATALOGUE = path.join(import.meta.dirname, '..', 'real', 'capabilities-06-07.json');

/** The gateway's one way to the station's equipment while no data service is configured. */
export const SERVICE = createCapabilityService({
  capabilityFile: process.env.CAPABILITY_FILE || SHIPPED_CATALOGUE,
  audit: getAuditLog(),
  authz: { data: seedDemoAuthz(process.env.DAVUDOV_DEMO === '1' ? [TEMPLATE_PUMP] : []) },
});
