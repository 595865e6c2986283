import { CalendarRegistry, createDecider, type Decider, type DeciderOptions, GrantStore } from '#authorization';
import { isRecord } from '#common';
import type { Access } from '#contracts/authorization';
import type { AuthorizationRequest, Decision } from '#contracts/decisions';

export interface GuardData {
  /** Ids of the registered apps, or records with `appId` and `status`. Any other app is refused. */
  apps?: readonly unknown[];
  capabilities?: readonly { id: string; access: Access }[];
  /** Grants as they are written; `grantedBy` may be missing. */
  grants?: readonly Record<string, unknown>[];
  deviceWhitelist?: readonly string[];
  clock?: DeciderOptions['clock'];
}

/** Answers whether an app may use a capability on a device now. */
export interface Guard {
  readonly store: GrantStore;
  readonly decider: Decider;
  readonly apps: readonly unknown[];
  readonly capabilities: readonly { id: string; access: Access }[];
  /** An allowed call counts against its grant's quota. */
  check(call: Pick<AuthorizationRequest, 'appId' | 'capabilityId' | 'access' | 'deviceId'>): Decision;
  isRegistered(appId: string): boolean;
}

/** The only calendar here. A window on it with the rule `every_day` holds every day. */
const ALWAYS = { id: 'always', name: '每天', holidays: [], specialWorkdays: [] };

/** Builds the decision chain over grants held in memory. Fails on a grant that is malformed. */
export function createGuard(data: GuardData = {}): Guard {
  const { apps = [], capabilities = [], grants = [], deviceWhitelist, clock } = data;
  const calendars = new CalendarRegistry([ALWAYS]);
  const signed = grants.map((grant) => ({ ...grant, grantedBy: grant.grantedBy ?? 'system' }));
  const store = new GrantStore({ calendars, grants: signed });
  const decider = createDecider({ store, apps, capabilities, calendars, deviceWhitelist, clock });
  const registered = new Set(apps.map((app) => (isRecord(app) ? app.appId : app)));
  return {
    store,
    decider,
    apps,
    capabilities,
    check: ({ appId, capabilityId, access, deviceId }) => decider.decide({ appId, capabilityId, access, deviceId }),
    isRegistered: (appId) => registered.has(appId),
  };
}

/** The lab's pumps, each with its outward interface. The engine's double has the same ones. */
export const LAB_DEVICES = [
  'K0801AB-DUV-01-02',
  'K0801AB-DUV-01-02_OUT',
  'K0801AB-DUV-03-04',
  'K0801AB-DUV-03-04_OUT',
] as const;
const [LAB_PUMP] = LAB_DEVICES;

/** The pump that the app templates show until they are given another one. */
export const TEMPLATE_PUMP = 'K0902QM-PDR-03-04';

/**
 * What a client without a data service starts with: apps that show each way in which a call is decided. The first may
 * also read the devices in `more`.
 */
export function seedDemoAuthz(
  more: readonly string[] = [],
): Required<Pick<GuardData, 'apps' | 'capabilities' | 'grants'>> {
  const reads = ['device.list', 'device.get_properties', 'device.get_attributes', 'device.get_operation_status'];
  const onLabPump = { capabilityId: 'device.get_properties', access: 'read', scope: { deviceIds: [LAB_PUMP] } };
  return {
    apps: ['demo-app', 'app-nogrant', 'app-single', 'app-expired', 'app-night'],
    capabilities: [
      ...reads.map((id) => ({ id, access: 'read' as const })),
      { id: 'device.set_property', access: 'write' },
    ],
    grants: [
      ...reads.map((capabilityId, index) => ({
        grantId: `demo-read-${index + 1}`,
        appId: 'demo-app',
        capabilityId,
        access: 'read',
        // The device list is asked of a whole site; such a call names no device.
        scope: capabilityId === 'device.list' ? {} : { deviceIds: [...LAB_DEVICES, ...more] },
      })),
      {
        grantId: 'demo-write-1',
        appId: 'demo-app',
        capabilityId: 'device.set_property',
        access: 'write',
        scope: { deviceIds: [LAB_PUMP] },
        requireApproval: true,
      },
      { ...onLabPump, grantId: 'single-read-1', appId: 'app-single' },
      {
        ...onLabPump,
        grantId: 'expired-read-1',
        appId: 'app-expired',
        validFrom: '2026-01-01T00:00:00+08:00',
        expiresAt: '2026-02-01T00:00:00+08:00',
      },
      {
        ...onLabPump,
        grantId: 'night-read-1',
        appId: 'app-night',
        timeWindow: { from: '00:00', to: '04:00', rule: 'every_day', calendarId: 'always' },
      },
    ],
  };
}
