import fs from 'node:fs';
import path from 'node:path';
import { build, type Plugin } from 'esbuild';
import { type BundleRecord, bundleFolder, recordOf } from '#common/bundles';
import { codeRoot } from '#common/install-root';
import { deliverScripts, SHARED, writeChanged } from './lib/built-files.ts';

/** The programs that start anew with every turn, by the names under which they are run. */
const PROGRAMS = { agent: 'apps/agent/main.ts', 'tool-server': 'packages/capability/src/tools/main.ts' };

/** Bundles them, so that a turn reaches the model sooner. */
export async function buildPrograms(): Promise<void> {
  await Promise.all(Object.entries(PROGRAMS).map(([program, source]) => bundle(program, source)));
}

async function bundle(program: string, source: string): Promise<void> {
  const at = Date.now();
  const folder = bundleFolder(program);
  const { outputFiles, metafile } = await build({
    entryPoints: { main: source },
    absWorkingDir: codeRoot,
    outdir: folder,
    outExtension: { '.js': '.mjs' },
    write: false,
    metafile: true,
    bundle: true,
    splitting: true,
    chunkNames: SHARED,
    format: 'esm',
    platform: 'node',
    target: 'esnext',
    minifyWhitespace: true,
    // some libraries load modules of Node in the older way
    banner: { js: "import { createRequire as here } from 'node:module'; const require = here(import.meta.url);" },
    logLevel: 'warning',
    plugins: [leaveUnusedOut, keepPlace(folder)],
  });
  deliverScripts(outputFiles, folder);
  // the lock file stands for the libraries
  const own = Object.keys(metafile.inputs).filter((name) => !name.includes('node_modules/'));
  const sizes = [...own, 'package-lock.json'].map((name) => [name, fs.statSync(path.join(codeRoot, name)).size]);
  const record: BundleRecord = { at, sources: Object.fromEntries(sizes) };
  writeChanged(recordOf(program), JSON.stringify(record));
}

/** Loading a module of Node takes its time, and most of those that shared code imports are for others. */
const leaveUnusedOut: Plugin = {
  name: 'leave unused out',
  setup({ onResolve }) {
    onResolve({ filter: /^node:/ }, ({ path: name }) => ({ path: name, external: true, sideEffects: false }));
  },
};

/** One module knows from its own place where the project lies. */
function keepPlace(folder: string): Plugin {
  return {
    name: 'keep place',
    setup({ onLoad }) {
      onLoad({ filter: /[\\/]install-root\.ts$/ }, ({ path: file }) => {
        const way = JSON.stringify(path.relative(folder, path.dirname(file)));
        const contents = fs.readFileSync(file, 'utf8').replace('import.meta.dirname', `import.meta.dirname, ${way}`);
        return { loader: 'ts', contents };
      });
    },
  };
}

if (import.meta.main) await buildPrograms();
