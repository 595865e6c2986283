/** What the commands that look at sources take: `[<root>] [--json]`. */
export function readRootAndJson(usualRoot: string): { root: string; json: boolean } {
  const args = process.argv.slice(2);
  return { root: args.find((arg) => !arg.startsWith('--')) ?? usualRoot, json: args.includes('--json') };
}

/** The number of the line in which a place of a text lies, from 1. */
export function lineAt(text: string, index: number): number {
  return text.slice(0, index).split('\n').length;
}
