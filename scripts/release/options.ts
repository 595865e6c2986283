import { execFileSync } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import { codeRoot, withoutSlash } from '#common';
import { readSwitches } from '../lib/switches.ts';

/** What a release run is asked to do. */
export interface RunOptions {
  version: string;
  file: string;
  notes: string;
  /** Entries as `feat: …|fix: …`. */
  changelog: string;
  commit: string;
  /** Base address of the release service. */
  api: string;
  /** Base address of the object storage, as the public reaches it. */
  downloadBase: string;
  siteDir: string;
  siteProject: string;
  skipPublish: boolean;
  skipSite: boolean;
  verifyOnly: boolean;
  dryRun: boolean;
  /** The private key by which every client knows the installer. */
  signKey: string;
  /** The page of the website that names the version. */
  sitePage: string;
  /** The script of the edge platform's tool, `…/wrangler/bin/wrangler.js`. */
  wrangler: string;
}

/** Why the run can't go on, in words for whoever started it. */
export class RunFailure extends Error {}

/** `-Version 1.2.0 -DryRun`. What isn't named comes from the settings. */
export function readOptions(args: string[], env: NodeJS.ProcessEnv): RunOptions {
  const usual = {
    version: '',
    file: '',
    notes: '',
    changelog: '',
    commit: '',
    api: env.RELEASE_API ?? '',
    downloadBase: env.RELEASE_DOWNLOAD_BASE ?? '',
    siteDir: env.RELEASE_SITE_DIR ?? '',
    siteProject: 'davudov-site',
    skipPublish: false,
    skipSite: false,
    verifyOnly: false,
    dryRun: false,
  };
  const options = readSwitches(args, usual, (reason) => {
    throw new RunFailure(reason);
  });
  return {
    ...options,
    api: withoutSlash(options.api),
    downloadBase: withoutSlash(options.downloadBase),
    signKey: path.resolve(codeRoot, env.RELEASE_SIGN_KEY || 'keys/dev/private.pem'),
    sitePage: env.RELEASE_SITE_PAGE ?? '',
    wrangler: env.RELEASE_WRANGLER ?? '',
  };
}

export function currentCommit(): string {
  return execFileSync('git', ['rev-parse', 'HEAD'], { cwd: codeRoot, encoding: 'utf8' }).trim();
}

/** Asked for before anything is done: a run that ends half-way can't be repeated with the same build number. */
export function checkSettings(options: RunOptions): void {
  const { skipPublish, skipSite, verifyOnly, notes, changelog, signKey } = options;
  const publishes = !verifyOnly && !skipPublish;
  const deploys = !verifyOnly && !skipSite;
  const needed: [boolean, keyof RunOptions, string][] = [
    [true, 'api', '-Api（RELEASE_API）'],
    [true, 'downloadBase', '-DownloadBase（RELEASE_DOWNLOAD_BASE）'],
    [!skipSite, 'sitePage', 'RELEASE_SITE_PAGE'],
    [deploys, 'siteDir', '-SiteDir（RELEASE_SITE_DIR）'],
    [deploys, 'file', '-File（官网要写它的大小和校验值）'],
    [publishes || deploys, 'wrangler', 'RELEASE_WRANGLER'],
  ];
  for (const [isNeeded, name, words] of needed) {
    if (isNeeded && !options[name]) throw new RunFailure(`缺少设置 ${words}`);
  }
  if (publishes && !fs.existsSync(signKey)) throw new RunFailure(`找不到签名私钥 ${signKey}（RELEASE_SIGN_KEY）`);
  if (publishes && !notes.trim()) throw new RunFailure('必须给 -Notes（提交评审时要用）');
  if (publishes && !changelog.trim()) throw new RunFailure('必须给 -Changelog（提交评审时要用）');
}
