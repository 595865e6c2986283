// The way in. Plain JavaScript, so that it can turn on the compile cache before any TypeScript is read: a turn then
// begins some 60 ms earlier.
import { enableCompileCache } from 'node:module';

enableCompileCache();
await import('./main.ts');
