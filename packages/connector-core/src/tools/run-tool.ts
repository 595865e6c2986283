/** Runs a command-line tool. It gives the exit code; a failure that escapes is told and gives 2. */
export async function runTool(
  name: string,
  tool: (args: string[]) => Promise<number>,
  tellMore?: (error: unknown) => void,
): Promise<void> {
  process.stdout.on('error', () => process.exit()); // whoever read it has gone, as `head` does
  try {
    process.exitCode = await tool(process.argv.slice(2));
  } catch (error) {
    console.error(`[${name}] 失败： ${error instanceof Error ? error.stack : error}`);
    tellMore?.(error);
    process.exitCode = 2;
  }
}
