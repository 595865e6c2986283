// Keeps tests away from the settings of whoever runs them. To be imported before anything that reads settings; the
// programs that a test starts inherit it.
import os from 'node:os';
import path from 'node:path';

/** The folder for a test's own user configuration. Nobody has created it. */
export const isolationDir = (): string => path.join(os.tmpdir(), 'davudov-test-isolation');

export const ISOLATED_SERVICES_FILE: string = path.join(isolationDir(), 'no-services.json');
export const ISOLATED_MARKET_SESSION: string = path.join(isolationDir(), 'no-market-session.json');

/** What a test, or whoever calls it, may have chosen on purpose. */
const CHOSEN = new Set([
  'DAVUDOV_SERVICES_FILE',
  'DAVUDOV_MARKET_SESSION_FILE',
  'ENV_HOSTS',
  'ENV_HOSTS_FILE',
  'ENV_QUOTA',
]);
/** How the names of this project's own settings begin. */
const OWN =
  /^(APP|APPROVAL|AUDIT|AUTH|CAP|CAPABILITY|CATALOG|CENTER|CONNECTORS?|DATA|DAVUDOV|DEEPSEEK|DSH|DUV|ENGINE|ENV|IOT|MARKET|MOCK|MODEL_VENDOR|NORTHBOUND|PLUGIN|REAL_PROPS|RELAY|RELEASE|SERVICES|SIM|WEB)_/;

for (const name of Object.keys(process.env)) {
  if (OWN.test(name) && !CHOSEN.has(name)) delete process.env[name];
}

process.env.LC_ALL = 'C.UTF-8'; // without a language setting, browsers and packers can't write a Chinese file name
process.env.DAVUDOV_SERVICES_FILE ??= ISOLATED_SERVICES_FILE;
process.env.DAVUDOV_MARKET_SESSION_FILE ??= ISOLATED_MARKET_SESSION;
// room enough that no test depends on the size of the machine
if (!process.env.ENV_HOSTS_FILE) {
  process.env.ENV_HOSTS ??= JSON.stringify([
    { id: 'local', name: '测试宿主', cpu: 64, memMB: 262_144, diskGB: 2000, maxVms: 64, executable: true },
  ]);
}
process.env.ENV_QUOTA ??= JSON.stringify({ vcpu: 64, memMB: 262_144, diskGB: 2000, vms: 64 });
