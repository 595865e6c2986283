/** What follows a command. A switch without a value is `true`. */
export interface Options {
  slot?: string | true;
  only?: string | true;
  open?: string | true;
  force?: string | true;
  link?: string | true;
  service?: string | true;
  tail?: string | true;
}

/** `--key=value`, `--key value` and `--key`; other words are collected. */
export function parseArgs(args: string[]): { options: Options; words: string[] } {
  const options: Record<string, string | true> = {};
  const words: string[] = [];
  for (let i = 0; i < args.length; i++) {
    const [, key, value] = /^--([^=]*)(?:=(.*))?$/s.exec(args[i]!) ?? [];
    if (key === undefined) {
      words.push(args[i]!);
      continue;
    }
    const name = key.replace(/-([a-z])/g, (_, letter: string) => letter.toUpperCase());
    const next = args[i + 1];
    if (value !== undefined) options[name] = value;
    else if (next !== undefined && !next.startsWith('--')) options[name] = args[++i]!;
    else options[name] = true;
  }
  return { options, words };
}
