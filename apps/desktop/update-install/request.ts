/** What the updater asks of the installer's process, in `install-request.json`. */
export interface InstallRequest {
  /** The verified installer, somewhere below `updatesDir`. */
  installer: string;
  /** The folder of the client's executable. */
  installDir: string;
  updatesDir: string;
  targetVersion: string;
  previousVersion?: string;
  exeName?: string;
  /** The client that has to end first. */
  waitPid?: number;
  /** Names the file by which the new version says that it came up. */
  healthToken?: string;
  healthTimeoutMs?: number;
  logFile?: string;
  rollbackDir?: string;
  resultFile?: string;
  pendingFile?: string;
  installerArgs?: string[];
  /** Installs nothing: an earlier installation broke off, and this copy of the version before it comes back. */
  undo?: string;
}

export type InstallFailure =
  | 'bad_installer_path'
  | 'installer_missing'
  | 'disk'
  | 'snapshot'
  /** It broke off, and was undone. */
  | 'interrupted'
  | 'install_failed'
  | 'version_mismatch'
  | 'no_health_token'
  | 'launch_failed'
  | 'health_timeout';

/** What the next start of the client finds in `install-result.json`. */
export interface InstallResult {
  status: 'installed' | 'failed' | 'rolled_back' | 'rollback_failed';
  reason?: InstallFailure;
  targetVersion: string;
  previousVersion?: string;
  /** Milliseconds since 1970. */
  at: number;
  healthVersion?: string;
  /** What a person has to do where the earlier version could not be brought back. */
  manualSteps?: string[];
  keepRoot?: string | null;
  aside?: string | null;
  [extra: string]: unknown;
}
