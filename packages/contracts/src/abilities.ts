/** What the user set for the abilities that the agent runtime brings along. */
export interface BuiltinConfig {
  subagent: { enabled: boolean; maxDepth: number; maxActive: number };
  web: { enabled: boolean; provider: string };
  terminal: { enabled: boolean; timeoutSec: number };
  goal: { enabled: boolean; maxRounds: number };
  schedule: { enabled: boolean; timezone: string };
}

export interface BuiltinFieldError {
  /** Dotted, such as `web.provider`. */
  field: string;
  message: string;
}

export interface BuiltinNotice extends BuiltinFieldError {
  level: 'warn';
}

/** Which optional rows the installed agent runtime has. A patch that names a missing one keeps it from starting. */
export interface EngineRows {
  goal: boolean;
  schedule: boolean;
}
