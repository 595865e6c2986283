/*
 * Starts the tool server through runBundled, handing it a deferred import of the source entry.
 */
import { runBundled } from '#common/bundles';

await runBundled('tool-server', () => import('../src/tools/main.ts'));
