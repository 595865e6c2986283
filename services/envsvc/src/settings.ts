import path from 'node:path';
import { installPath, numberOf } from '#common';
import type { HostRecord, Resources } from '#contracts/environments';
import { readHosts } from './store/hosts.ts';
import { readQuota } from './store/quota.ts';

export const VERSION = '0.1.0';

export interface Settings {
  host: string;
  port: number;
  /** As configured; every name but `docker` means the simulated driver. */
  driver: string;
  /** The folder of all that this service keeps. */
  data: string;
  quota: Resources;
  /** Where environments may run. */
  hosts: HostRecord[];
  /** Opens all that manages environments; refused for everybody while it is empty. */
  token: string;
  /** The same for the agents of other hosts. */
  agentToken: string;
  /** Milliseconds that every job of an agent may take; null for the usual time of each kind. */
  agentTimeoutMs: number | null;
  /** Where alerts are told; nowhere while it is empty. */
  alertWebhook: string;
  /** Names this deployment in what it records and tells. */
  environmentId: string;
  /** The environment whose release within a plan fails without being tried. */
  simulateFailVm: string;
}

export function readSettings(env: NodeJS.ProcessEnv): Settings {
  const driver = (env.ENV_DRIVER || 'mock').toLowerCase();
  const timeout = numberOf(env.ENV_AGENT_TIMEOUT_MS);
  return {
    host: env.ENV_HOST || '127.0.0.1',
    port: numberOf(env.ENV_PORT || 8095),
    driver,
    data: path.resolve(env.ENV_DATA || installPath('services', 'var', 'envsvc')),
    quota: readQuota(env.ENV_QUOTA),
    hosts: readHosts(env, driver),
    token: env.ENV_TOKEN || '',
    agentToken: env.ENV_AGENT_TOKEN || '',
    agentTimeoutMs: timeout > 0 ? timeout : null,
    alertWebhook: env.ENV_ALERT_WEBHOOK || '',
    environmentId: env.ENV_ENVIRONMENT_ID || '',
    simulateFailVm: env.ENV_PLAN_SIMULATE_FAIL_VM || '',
  };
}
