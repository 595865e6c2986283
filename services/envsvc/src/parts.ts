import path from 'node:path';
import { type Journal, journal } from '#common';
import type { EnvRelease, PlanRecord } from '#contracts/environment-releases';
import type { Settings } from './settings.ts';
import { createVmStore, type VmStore } from './store/vms.ts';

/** What the routes of this service work with. */
export interface Parts {
  settings: Settings;
  store: VmStore;
  releases: Journal<EnvRelease>;
  plans: Journal<PlanRecord>;
}

export function createParts(settings: Settings): Parts {
  const file = (name: string) => path.join(settings.data, name);
  return {
    settings,
    store: createVmStore(settings.data),
    releases: journal<EnvRelease>(file('releases.jsonl')),
    plans: journal<PlanRecord>(file('plans.jsonl')),
  };
}
