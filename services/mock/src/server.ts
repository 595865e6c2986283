// The way in. It turns on the compile cache before the other modules are read, which halves the time of a start.
import { enableCompileCache, flushCompileCache } from 'node:module';
import path from 'node:path';

enableCompileCache(path.join(import.meta.dirname, '../../../node_modules/.cache/gateway'));
await import('./gateway.ts');
flushCompileCache(); // a gateway that is killed would not save it
