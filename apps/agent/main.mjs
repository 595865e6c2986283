// The way in. Plain JavaScript, so that it can turn on the compile cache before any TypeScript is read: a turn then
// begins in half the time. The cache lies with the code, because each install has a temporary folder of its own.
import { enableCompileCache } from 'node:module';
import path from 'node:path';

enableCompileCache(path.join(import.meta.dirname, '../../node_modules/.cache/agent'));
const { runBundled } = await import('#common/bundles');
await runBundled('agent', () => import('./main.ts'));
