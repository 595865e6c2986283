import fs from 'node:fs';
import path from 'node:path';
import { build } from 'esbuild';
import { codeRoot } from '#common/install-root';

const pages = path.join(codeRoot, 'apps/web/pages');
const out = path.join(codeRoot, 'apps/web/public/js');

/** Bundles one script for each folder `apps/web/pages/<page>/` that has a `main.ts`; what they share is split off. */
export async function buildPages(): Promise<void> {
  const entryPoints = fs.globSync('*/main.ts', { cwd: pages }).map((entry) => ({
    in: path.join(pages, entry),
    out: path.dirname(entry),
  }));
  fs.rmSync(out, { recursive: true, force: true });
  if (entryPoints.length === 0) return;
  await build({
    entryPoints,
    outdir: out,
    bundle: true,
    format: 'esm',
    splitting: true,
    minify: true,
    sourcemap: true,
    target: 'es2024',
    chunkNames: 'shared/[name]-[hash]',
    logLevel: 'warning',
  });
}

if (import.meta.main) await buildPages();
