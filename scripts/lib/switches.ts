/**
 * Options as `-WebPort 18190 -Stop`, in any letter case. The defaults tell which there are: a text takes the word after
 * it, a switch none.
 */
export function readSwitches<T extends Record<string, string | boolean>>(
  args: string[],
  defaults: T,
  refuse: (reason: string) => never,
): T {
  const given: Record<string, string | boolean> = {};
  for (let i = 0; i < args.length; i++) {
    const name = Object.keys(defaults).find((known) => `-${known}`.toLowerCase() === args[i]!.toLowerCase());
    if (!name) return refuse(`不认识的参数 ${args[i]}`);
    if (typeof defaults[name] === 'boolean') given[name] = true;
    else if (args[i + 1] === undefined) return refuse(`${args[i]} 后面要有值`);
    else given[name] = args[++i]!;
  }
  return { ...defaults, ...given };
}
