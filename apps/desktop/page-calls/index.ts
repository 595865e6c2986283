import type { Host } from '../host.ts';
import { artifactCalls } from './artifacts.ts';
import type { PageCalls } from './calls.ts';
import { imageCalls } from './images.ts';
import { windowCalls } from './window.ts';

export { updateCalls } from './updates.ts';

/** Everything that a page can ask of this program, but for updates. */
export function pageCalls({ platform, shell, settings }: Host): PageCalls {
  return { ...windowCalls(platform, shell), ...imageCalls(platform), ...artifactCalls(platform, settings) };
}
