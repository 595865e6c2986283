/*
 * Reads the versions of the source, the package and the installed client, and draws one doctor
 * result from them. The newest installer in `dist` is shown beside them but has no part in the
 * verdict.
 */
import fs from 'node:fs';
import { compareVersions, installPath, isRecord, readJson, textOf } from '#common';
import type { DoctorCheck } from './check.ts';
import { installedClient } from './runtimes.ts';

/**
 * An empty text stands for no version, and the callers test for that.
 */
export function versionIn(file: string): string {
  return textOf(readJson(file, {}, isRecord).version).trim();
}

/** The latest installer that was built here. */
function builtVersion(): string {
  const dist = installPath('dist');
  const names = fs.existsSync(dist) ? fs.readdirSync(dist) : [];
  // The pattern covers the whole name, so `….exe.part` is left out, and `?? []` makes `flatMap`
  // drop it.
  const versions = names.flatMap((name) => /^qz-tarnello-(\d+\.\d+\.\d+)-win-x64\.exe$/.exec(name)?.[1] ?? []);
  return versions.sort(compareVersions('numbers')).at(-1) ?? '';
}

export function checkVersions(): DoctorCheck {
  const source = versionIn(installPath('version.json'));
  const manifest = versionIn(installPath('package.json'));
  const installed = versionIn(installedClient('version.json'));
  const texts = [
    `源码 ${source || '?'}`,
    `package ${manifest || '?'}`,
    `dist ${builtVersion() || '—'}`,
    `已安装 ${installed || '—'}`,
  ];
  return { name: '版本一致', detail: texts.join(' · '), ...verdict(source, manifest, installed) };
}

/**
 * The first rule that applies wins: 0.8.10 against a package of 0.8.9 fails whatever is installed,
 * while equal versions beside a client of 0.8.9 only warn. Having no client is fine.
 */
function verdict(source: string, manifest: string, installed: string): Pick<DoctorCheck, 'level' | 'hint'> {
  if (!source || !manifest) return { level: 'fail', hint: 'version.json 和 package.json 都要有 version' };
  if (source !== manifest) return { level: 'fail', hint: 'version.json 和 package.json 的 version 不一致' };
  if (!installed || installed === source) return { level: 'ok' };
  return { level: 'warn', hint: '源码与已安装客户端不同版本：确认当前分支是否应为发布分支' };
}
