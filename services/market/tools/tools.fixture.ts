import path from 'node:path';
import { runChild } from '#common';

/** Runs a tool in a folder, as an operator does. */
export const toolIn =
  (cwd: string) =>
  (name: string, args: string, env: Record<string, string> = {}) =>
    runChild(process.execPath, [path.join(import.meta.dirname, `${name}.ts`), ...args.split(' ').filter(Boolean)], {
      cwd,
      env: { PATH: process.env.PATH, ...env },
    });
