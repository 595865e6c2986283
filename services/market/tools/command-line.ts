import { describeError } from '#common';

/** The word after an option; undefined for one that isn't given or comes last. */
export function optionIn(args: string[], name: string): string | undefined {
  const at = args.indexOf(name);
  return at < 0 ? undefined : args[at + 1];
}

/** Runs a tool that gives its exit status, or fails with a message for whoever called it. */
export async function runTool(tool: (args: string[]) => Promise<number> | number): Promise<void> {
  try {
    process.exitCode = await tool(process.argv.slice(2));
  } catch (error) {
    console.error(describeError(error));
    process.exitCode = 1;
  }
}
