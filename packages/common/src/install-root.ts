import path from 'node:path';

/** The folder that holds this program's own modules, wherever its data lies. */
export const codeRoot = path.resolve(import.meta.dirname, '../../..');

/**
 * The install folder: `config/`, `var/`, `plugins/`, `dsh-home/`. It is the folder of the program itself
 * unless `DAVUDOV_INSTALL_DIR` names another one, as tests do.
 */
export function installRoot(): string {
  const named = process.env.DAVUDOV_INSTALL_DIR?.trim();
  return named ? path.resolve(named) : codeRoot;
}

export function installPath(...parts: string[]): string {
  return path.join(installRoot(), ...parts);
}
