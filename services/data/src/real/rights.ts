import { deviceTypeOf, type RealDevice } from '#contracts/catalog';
import { checkScope } from '#dataauth';
import { apiScopeAllows, type DataActor } from '../identity.ts';

/** Whether somebody may learn of a device what these capabilities tell. */
export type MayRead = (device: RealDevice, ...capabilityIds: string[]) => boolean;

/** An app learns no more here than by its capabilities. Nobody is named where the client's own gateway serves its user. */
export function rightsOf(app: DataActor | undefined): MayRead {
  if (!app) return () => true;
  return (device, ...capabilityIds) => {
    const { deviceCode, systemCode: system } = device;
    const engineNames = { system, deviceType: deviceTypeOf(device) };
    return capabilityIds.every(
      (capabilityId) =>
        apiScopeAllows(app.capabilityScopes, capabilityId) &&
        checkScope(app.grant, { capabilityId, deviceCode, engineNames }).ok,
    );
  };
}
