export interface ToolOptions<Value extends string, Flag extends string> {
  values: Partial<Record<Value, string>>;
  flags: Partial<Record<Flag, boolean>>;
  /** Whatever begins with `--` and means nothing to the tool. */
  unknown: string[];
}

/** Reads `--name value`, `--name=value` and `--flag`, from left to right; `-h` is `--help`. */
export function readOptions<Value extends string, Flag extends string>(
  args: readonly string[],
  known: { values: readonly Value[]; flags: readonly Flag[] },
): ToolOptions<Value, Flag> {
  const options: ToolOptions<Value, Flag> = { values: {}, flags: {}, unknown: [] };
  const left = args.values();
  for (const argument of left) {
    const [, name = '', written] = /^--([^=]*)(?:=(.*))?$/s.exec(argument === '-h' ? '--help' : argument) ?? [];
    if (known.values.includes(name as Value)) options.values[name as Value] = written ?? left.next().value;
    else if (known.flags.includes(name as Flag)) options.flags[name as Flag] = true;
    else if (argument.startsWith('--')) options.unknown.push(argument);
  }
  return options;
}

/** For tools that show their usage when they don't understand. */
export function tellUnknown(unknown: readonly string[]): boolean {
  for (const argument of unknown) console.error(`未知参数：${argument}`);
  return unknown.length > 0;
}
