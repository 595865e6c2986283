import fs from 'node:fs';
import path from 'node:path';
import { type BuildOptions, build, stop } from 'esbuild';
import { codeRoot } from '#common/install-root';
import { buildPrograms } from './build-programs.ts';
import { deliverScripts, SHARED, writeChanged } from './lib/built-files.ts';

/** The pages of one program, and the folder from which its server hands them out. */
interface PageFolder {
  pages: string;
  out: string;
}

/** The oldest browsers that the README promises; what they lack beside syntax is brought along. */
const BUNDLE: BuildOptions = {
  bundle: true,
  format: 'esm',
  minify: true,
  target: ['chrome114', 'firefox128'],
  inject: [path.join(codeRoot, 'packages/page-kit/src/older-browsers.ts')],
  logLevel: 'warning',
};

/** Builds the given pages; without any, those of the client and of all services, and the programs of a turn as well. */
export async function buildPages(folders?: PageFolder[]): Promise<void> {
  await Promise.all(folders ? folders.map(buildFolder) : [...allPageFolders().map(buildFolder), buildPrograms()]);
  await stop();
}

function allPageFolders(): PageFolder[] {
  return ['apps/web/pages', ...fs.globSync('services/*/pages', { cwd: codeRoot })].map((place) => {
    const pages = path.join(codeRoot, place);
    return { pages, out: path.join(pages, '../public') };
  });
}

async function buildFolder(folder: PageFolder): Promise<void> {
  deliverStyles(folder);
  await bundleScripts(folder);
  await Promise.all(fs.globSync('**/*.html', { cwd: folder.pages }).map((file) => joinDocument(folder, file)));
}

/** The kit's styles stand beside those of the pages, so that a page needs no other server. */
function deliverStyles({ out }: PageFolder): void {
  const styles = path.join(codeRoot, 'packages/page-kit/css');
  for (const name of fs.readdirSync(styles)) {
    writeChanged(path.join(out, 'css', name), fs.readFileSync(path.join(styles, name), 'utf8'));
  }
}

/** One script for each folder `<page>/` that has a `main.ts`; what they share is split off. */
async function bundleScripts({ pages, out }: PageFolder): Promise<void> {
  const js = path.join(out, 'js');
  const { outputFiles } = await build({
    ...BUNDLE,
    entryPoints: fs.globSync('*/main.ts', { cwd: pages }).map((entry) => ({
      in: path.join(pages, entry),
      out: path.dirname(entry),
    })),
    outdir: js,
    write: false,
    splitting: true,
    sourcemap: true,
    chunkNames: SHARED,
  });
  deliverScripts(outputFiles, js);
}

/**
 * A document that lies among the pages is handed out alone: it comes out under the same name with the styles and the
 * script inside that it names.
 */
async function joinDocument({ pages, out }: PageFolder, name: string): Promise<void> {
  const target = path.join(out, name);
  const near = (address: string) => path.join(path.dirname(target), address);
  let text = fs.readFileSync(path.join(pages, name), 'utf8');
  for (const [link, address] of text.matchAll(/<link rel="stylesheet" href="([^/:"][^:"]*)">/g)) {
    const style = fs.readFileSync(near(address!), 'utf8');
    text = text.replace(link, () => `<style>\n${style}</style>`);
  }
  for (const [element, address] of text.matchAll(/<script type="module" src="([^/:"][^:"]*)"><\/script>/g)) {
    const entry = path.join(pages, path.basename(address!, '.js'), 'main.ts');
    const { outputFiles } = await build({ ...BUNDLE, entryPoints: [entry], write: false });
    // Within a page, the start of a comment would make the script run on past its end.
    const script = outputFiles[0]!.text.replaceAll('<!--', '\\x3C!--');
    text = text.replace(element, () => `<script type="module">\n${script}</script>`);
  }
  writeChanged(target, text);
}

if (import.meta.main) await buildPages();
