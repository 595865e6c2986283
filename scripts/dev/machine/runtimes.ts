import os from 'node:os';
import path from 'node:path';
import { installPath, isFile } from '#common';
import { agentEntryIn } from '#runtime';

/** Where the agent runtime or the runtime executable may lie. */
export interface RuntimeSource {
  label: string;
  kind: 'working-copy' | 'client' | 'machine';
  /** The entry script, or the executable. */
  file: string;
}

const localPrograms = () => process.env.LOCALAPPDATA || path.join(os.homedir(), 'AppData', 'Local');

/** The app folder of the installed client. */
export function installedClient(...parts: string[]): string {
  return path.join(localPrograms(), 'DavudovTarnello', 'resources', 'app', ...parts);
}

const UNPACKED = 'app.asar.unpacked';

function dshInstall(...parts: string[]): string {
  return path.join(localPrograms(), 'Programs', 'DSH', 'resources', ...parts);
}

const EXECUTABLE = process.platform === 'win32' ? 'node.exe' : 'node';

export function dshSources(): RuntimeSource[] {
  return [
    { label: '随包 dsh（仓库内）', kind: 'working-copy', file: agentEntryIn(installPath('dsh')) },
    { label: '已安装客户端', kind: 'client', file: agentEntryIn(installedClient('dsh')) },
    { label: `DSH 安装（${UNPACKED}）`, kind: 'machine', file: agentEntryIn(dshInstall(UNPACKED, 'dsh')) },
  ];
}

export function runtimeSources(): RuntimeSource[] {
  return [
    { label: '随包 runtime（仓库内）', kind: 'working-copy', file: installPath('runtime', EXECUTABLE) },
    { label: '已安装客户端', kind: 'client', file: installedClient('runtime', EXECUTABLE) },
    { label: 'DSH 安装', kind: 'machine', file: dshInstall('runtime', EXECUTABLE) },
  ];
}

export function resolveDsh(): RuntimeSource | null {
  return dshSources().find(isThere) ?? null;
}

export function resolveRuntimeNode(): RuntimeSource | null {
  return runtimeSources().find(isThere) ?? null;
}

export interface PrepareSource {
  label: string;
  kind: RuntimeSource['kind'];
  /** The folder of the agent runtime. */
  dsh: string;
  /** The runtime executable beside it, whether or not it is there. */
  executable: string;
}

/** What `prepare` copies from. The installed client comes first: the form of its folders changes least. */
export function prepareSource(): PrepareSource | null {
  const sources: PrepareSource[] = [
    {
      label: '已安装客户端',
      kind: 'client',
      dsh: installedClient('dsh'),
      executable: installedClient('runtime', EXECUTABLE),
    },
    {
      label: 'DSH 安装',
      kind: 'machine',
      dsh: dshInstall(UNPACKED, 'dsh'),
      executable: dshInstall('runtime', EXECUTABLE),
    },
    {
      label: '仓库随包',
      kind: 'working-copy',
      dsh: installPath('dsh'),
      executable: installPath('runtime', EXECUTABLE),
    },
  ];
  return sources.find(({ dsh }) => isFile(agentEntryIn(dsh))) ?? null;
}

function isThere({ file }: RuntimeSource): boolean {
  return isFile(file);
}
