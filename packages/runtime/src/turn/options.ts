import type { TurnEvent } from '#contracts/turns';

/** `workspace`: the agent writes only inside its workspace. `full`: anywhere on the machine. */
export type FileAccess = 'workspace' | 'full';

export interface TurnOptions {
  message: string;
  /** `demo-app` when absent. */
  appId?: string;
  /** The agent runtime's session to continue; empty starts a new one. */
  sessionId?: string;
  /** Permission tier; `standard` when absent. */
  permission?: string;
  dataKey?: string;
  fileAccess?: FileAccess;
  /** The gateway's job, for questions to the user and for `stopJob`. */
  jobId?: string;
  /** Reply mode; `standard` when absent. */
  mode?: string;
  /** False mounts no tools. */
  withTools?: boolean;
  /** Only make a plan: no tools, whatever else is asked. */
  plan?: boolean;
  /** Leave the answer as long as it is. */
  skipGuard?: boolean;
  /** Absent means the reply mode's own skills. */
  skills?: string[];
  /** The plugins whose tools this turn has; absent means the global enabled set. */
  plugins?: string[];
  onEvent?: (event: TurnEvent) => void;
  /** Called when the turn has to wait for another one before it can start. */
  onQueued?: () => void;
  /** Awaited once the turn has its place in the queue, just before its agent starts. */
  beforeRun?: () => Promise<void>;
  /** Whether the turn waits for a person right now: silence is then no sign of a fault. */
  isWaiting?: () => boolean;
}
