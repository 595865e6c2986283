import fs from 'node:fs';
import { installPath } from '#common';
import { RunFailure } from './options.ts';
import { runTool } from './tools.ts';

export const SECRET_NAMES = ['RELEASE_ADMIN_TOKEN', 'CF_R2_TOKEN', 'CF_PAGES_TOKEN', 'CF_ACCOUNT_ID'] as const;

export type Secrets = Record<(typeof SECRET_NAMES)[number], string>;

/** Where they lie for the moment between the script that fetches them and the run that reads them. */
export const secretsFile = () => installPath('var', 'release-secrets.env');

/** Fetched anew for each run, and kept nowhere but in its memory. */
export async function fetchSecrets(): Promise<Secrets> {
  const file = secretsFile();
  let text: string;
  try {
    await runTool('scripts/fetch-release-secrets.ts', [], '取不到发布凭据');
    text = fs.readFileSync(file, 'utf8');
  } finally {
    fs.rmSync(file, { force: true });
  }
  const found = new Map(
    text.split('\n').flatMap((line): [string, string][] => {
      const at = line.indexOf('=');
      return at > 0 ? [[line.slice(0, at).trim(), line.slice(at + 1).trim()]] : [];
    }),
  );
  for (const name of SECRET_NAMES) if (!found.get(name)) throw new RunFailure(`取不到 ${name}`);
  return Object.fromEntries(found) as Secrets;
}

/** What earlier versions of the run left there. */
export function removeOldSecrets(): void {
  for (const name of ['cf-pages-token.txt', 'cf-account.txt', 'release-token.txt', 'r2-token.txt']) {
    fs.rmSync(installPath('var', name), { force: true });
  }
}
