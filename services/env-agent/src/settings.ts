import path from 'node:path';
import { installPath, numberOf, withoutSlash } from '#common';

export interface Settings {
  /** The address of the environment service. */
  base: string;
  token: string;
  /** Under which id the service lists this machine. */
  hostId: string;
  /** The folder of what this agent and its driver keep. */
  data: string;
  heartbeatMs: number;
  pollMs: number;
}

/** Gives the name of the first setting that is missing when there is one. */
export function readSettings(env: NodeJS.ProcessEnv): Settings | 'ENV_AGENT_TOKEN' | 'HOST_ID' {
  const { ENV_AGENT_TOKEN: token, HOST_ID: hostId } = env;
  if (!token) return 'ENV_AGENT_TOKEN';
  if (!hostId) return 'HOST_ID';
  const period = (given: string | undefined, usual: number) => Math.max(0, numberOf(given)) || usual;
  return {
    base: withoutSlash(env.ENV_BASE || 'http://127.0.0.1:8095'),
    token,
    hostId,
    data: path.resolve(env.ENV_DATA || installPath('services', 'env-agent', 'var')),
    heartbeatMs: period(env.ENV_HEARTBEAT_MS, 10_000),
    pollMs: period(env.ENV_POLL_MS, 500),
  };
}
