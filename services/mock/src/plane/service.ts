import { createCapabilityService, seedDemoAuthz, TEMPLATE_PUMP } from '#capability';
import * as variables from '../variables.ts';
import { getAuditLog } from './audit-log.ts';

/** The gateway's one way to the station's equipment while no data service is configured. */
export const SERVICE = createCapabilityService({
  capabilityFile: variables.capabilityFile(),
  audit: getAuditLog(),
  authz: { data: seedDemoAuthz(variables.isDemo() ? [TEMPLATE_PUMP] : []) },
});
