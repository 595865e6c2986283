import { createCapabilityService } from '#capability';
import { getAuditLog } from './audit-log.ts';

/** The gateway's one way to the station's equipment while no data service is configured. */
export const SERVICE = createCapabilityService({
  capabilityFile: process.env.CAPABILITY_FILE,
  audit: getAuditLog(),
});
