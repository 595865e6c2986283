import path from 'node:path';
import { describeError } from '#common';

/** The word after an option, as an absolute path; undefined when the option isn't given. */
export function pathOption(args: string[], name: string): string | undefined {
  const at = args.indexOf(name);
  const value = at < 0 ? undefined : args[at + 1];
  return value && path.resolve(value);
}

/** Runs a tool that gives its exit status, or fails with a message for whoever called it. */
export function runTool(tool: (args: string[]) => number): void {
  try {
    process.exitCode = tool(process.argv.slice(2));
  } catch (error) {
    console.error(describeError(error));
    process.exitCode = 1;
  }
}
