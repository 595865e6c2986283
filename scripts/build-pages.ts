import fs from 'node:fs';
import path from 'node:path';
import { build, stop } from 'esbuild';
import { codeRoot } from '#common/install-root';

const pages = path.join(codeRoot, 'apps/web/pages');
const out = path.join(codeRoot, 'apps/web/public/js');

/** Bundles one script for each folder `apps/web/pages/<page>/` that has a `main.ts`; what they share is split off. */
export async function buildPages(): Promise<void> {
  const entryPoints = fs.globSync('*/main.ts', { cwd: pages }).map((entry) => ({
    in: path.join(pages, entry),
    out: path.dirname(entry),
  }));
  const { metafile } = await build({
    entryPoints,
    outdir: out,
    metafile: true,
    bundle: true,
    format: 'esm',
    splitting: true,
    minify: true,
    sourcemap: true,
    target: 'es2024',
    chunkNames: 'shared/[name]-[hash]',
    logLevel: 'warning',
  });
  // What an earlier build left is removed last, so that an open page never misses a script.
  const built = new Set(Object.keys(metafile.outputs).map((file) => path.resolve(file)));
  for (const file of fs.globSync('**/*.{js,map}', { cwd: out }).map((name) => path.join(out, name))) {
    if (!built.has(file)) fs.rmSync(file, { force: true });
  }
  await stop();
}

if (import.meta.main) await buildPages();
