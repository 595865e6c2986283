import fs from 'node:fs';
import path from 'node:path';
import { type BuildOptions, build, type OutputFile, stop } from 'esbuild';
import { replaceFile } from '#common/files';
import { codeRoot } from '#common/install-root';

/** The pages of one program, and the folder from which its server hands them out. */
interface PageFolder {
  pages: string;
  out: string;
}

/** A page that is open may still ask for scripts of the build that it came from. */
const KEPT_MS = 60 * 60_000;

/** The oldest browsers that the README promises; what they lack beside syntax is brought along. */
const BUNDLE: BuildOptions = {
  bundle: true,
  format: 'esm',
  minify: true,
  target: ['chrome114', 'firefox128'],
  inject: [path.join(codeRoot, 'packages/page-kit/src/older-browsers.ts')],
  logLevel: 'warning',
};

/** Builds the pages of the client and of every service that has some. */
export async function buildPages(folders: PageFolder[] = allPageFolders()): Promise<void> {
  await Promise.all(folders.map(buildFolder));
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
    chunkNames: 'shared/[name]-[hash]',
  });
  // An open page never misses a script: what others import is there first, and what an earlier build left goes later.
  const isShared = ({ path: file }: OutputFile) => path.basename(path.dirname(file)) === 'shared';
  for (const file of outputFiles.filter(isShared)) writeChanged(file.path, file.text);
  for (const file of outputFiles) writeChanged(file.path, file.text);
  const built = new Set(outputFiles.map((file) => file.path));
  for (const file of fs.globSync('**/*.{js,map}', { cwd: js }).map((name) => path.join(js, name))) {
    if (!built.has(file) && isLeft(file)) fs.rmSync(file, { force: true });
  }
}

function isLeft(file: string): boolean {
  const state = fs.statSync(file, { throwIfNoEntry: false });
  return state !== undefined && Date.now() - state.mtimeMs > KEPT_MS;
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

/** Leaves alone what is as it should be: a server may be reading it. */
function writeChanged(file: string, text: string): void {
  if (fs.existsSync(file) && fs.readFileSync(file, 'utf8') === text) return;
  replaceFile(file, text, { flush: false });
}

if (import.meta.main) await buildPages();
