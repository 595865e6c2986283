// Starts a gateway of its own and runs the smoke checks against it: for machines on which none runs.
import { spawn } from 'node:child_process';
import path from 'node:path';
import { codeRoot, endOf } from '#common';
import { endWith } from '../lib/checks.ts';
import { startOwnGateway } from '../lib/own-gateway.ts';

const port = Number(process.env.CI_SMOKE_PORT) || 18199;

await endWith(smokeAlone(), { says: `[smoke] mock 未在 http://127.0.0.1:${port} 起来，冒烟无法执行：`, code: 1 });

async function smokeAlone(): Promise<boolean> {
  const gateway = await startOwnGateway({
    port,
    settings: { SIM_ENABLED: '1', ENGINE_BASE: 'http://127.0.0.1:18012' }, // nothing here asks the engine
    onError: (text) => text.includes('Assertion failed') || process.stderr.write(`[smoke-mock] ${text}`),
  });
  try {
    return await smoke(gateway.url);
  } finally {
    await gateway.stop();
  }
}

async function smoke(base: string): Promise<boolean> {
  const script = path.join(codeRoot, 'scripts/smoke.ts');
  const env = { ...process.env, MOCK_TOKEN: '' }; // a token that another gateway lists is wrong here
  const child = spawn(process.execPath, [script, base], { cwd: codeRoot, env, stdio: 'inherit' });
  return (await endOf(child)) === 0;
}
