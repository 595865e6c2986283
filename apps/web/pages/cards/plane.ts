import { $ } from '../client/index.ts';
import { serviceSettings } from '../data/client/services.ts';
import { findGateway } from '../data/gateway.ts';

/**
 * Who answers for capabilities and their audit: `v1` is the data asset service, `legacy` the gateway itself, where no
 * such service is configured.
 */
type Plane = 'v1' | 'legacy';

let found: Plane | undefined;

/** Sends the page's questions to the address in its field `base`, which starts with the client's own gateway. */
export function askAtField(): void {
  const field = $<HTMLInputElement>('base');
  if (window.DAVUDOV_API) field.value = window.DAVUDOV_API;
  findGateway(() => field.value.trim());
}

/** Found out once a page; a gateway that was away is asked again. */
export async function dataMode(): Promise<Plane> {
  if (found) return found;
  const { mode, services } = await window.davudovEnv.detect();
  if (mode === 'web') $<HTMLInputElement>('base').value = ''; // the page's own origin answers
  const settings = services ?? (await serviceSettings()).data;
  if (settings) found = settings.configured ? 'v1' : 'legacy';
  return found ?? 'legacy';
}
