/*
 * Gathers the data of the about page from the build information, package.json, the brand and two
 * Markdown documents of the installation. The call is more than a read: it records the running
 * version first and then reads the upgrade log, from which the first and last dates are taken.
 */
import fs from 'node:fs';
import { installPath, isRecord, readJson, textOf } from '#common';
import type { AboutInfo } from '#contracts/diagnostics';
import { readBrand } from '#profile';
import { parseChangelog, parseHistory } from './release-notes.ts';
import { noteVersion, readUpgrades } from './upgrades.ts';
import { buildInfo } from './version.ts';

const RUNTIME = 'DSH（智能体运行时）· headless';
const TOOLS = [
  'device_list',
  'device_get_properties',
  'device_get_attributes',
  'device_get_operation_status',
  'device_set_property',
];

/** What runs here, what is new in it, and since when. Asking for it notes a change of version. */
export function aboutInfo(): AboutInfo {
  const build = buildInfo();
  const project = readJson<Record<string, unknown>>(installPath('package.json'), {}, isRecord);
  const version = build.version || textOf(project.version) || '0.1.0';
  const homepage = textOf(project.homepage);
  const { repository } = project;
  const brand = readBrand();
  // Must come before readUpgrades, or a change of version would be missing from the very answer
  // that noted it.
  noteVersion({ version, builtAt: build.builtAt });
  // The newest entry stands first, so the last one gives firstSeenAt and the first one
  // lastUpgradeAt; an empty log gives null for both.
  const upgrades = readUpgrades();
  return {
    name: brand.name,
    brand,
    version,
    builtAt: build.builtAt,
    hostRuntime: build.hostRuntime,
    runtime: RUNTIME,
    tools: TOOLS,
    repository: textOf(isRecord(repository) ? repository.url : repository) || homepage,
    homepage,
    changelog: parseChangelog(textFile('CHANGELOG.md')),
    history: parseHistory(textFile('docs', '研发历程.md')),
    upgrades,
    firstSeenAt: upgrades.at(-1)?.at ?? null,
    lastUpgradeAt: upgrades[0]?.at ?? null,
  };
}

function textFile(...parts: string[]): string {
  try {
    // A byte order mark in front of an opening ## would hide that heading from the parsers, which
    // look for it at the start of a line.
    return fs.readFileSync(installPath(...parts), 'utf8').replace(/^\uFEFF/, '');
  } catch {
    // A document that cannot be read counts as empty, which the parsers turn into an empty list.
    return '';
  }
}
