import { randomBytes } from 'node:crypto';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { seedDemoAuthz, TEMPLATE_PUMP } from '#capability';
import { installPath, isRecord, readJson, replaceJson } from '#common';
import { type EnginePump, engineListener } from '#tests/doubles/engine';

/** Who may approve in the demonstration, and where: `npm run approve` reads it. */
interface DemoApprover {
  gateway: string;
  token: string;
}

const approverFile = () => installPath('var', 'demo', 'approver.json');

export function demoApprover(): DemoApprover | null {
  const isApprover = (found: unknown) => isRecord(found) && typeof found.token === 'string';
  return readJson<DemoApprover | null>(approverFile(), null, isApprover);
}

/**
 * Starts the imitated pumps and gives the settings with which the client works on them alone, whatever else is set up.
 * What happens there stays apart from the records of real equipment.
 */
export async function startDemo(gateway: string): Promise<NodeJS.ProcessEnv> {
  const engine = createServer(engineListener(demoPumps()));
  await new Promise<void>((resolve) => engine.listen(0, '127.0.0.1', resolve));
  const token = process.env.DATA_AUTH_ADMIN_TOKEN || randomBytes(24).toString('hex');
  replaceJson(approverFile(), { gateway, token } satisfies DemoApprover, { private: true });
  return {
    DAVUDOV_DEMO: '1',
    ENGINE_BASE: `http://127.0.0.1:${(engine.address() as AddressInfo).port}`,
    DATA_BASE: '', // a data service would lead to real equipment
    DATA_DEVKEY_WRITE: '1', // so that writes are held; without it they are refused
    AUTH_LEGACY_APPID: '1', // the app templates have no key, and nobody here could issue one
    CAP_PERMISSION: 'standard',
    DATA_AUTH_ADMIN_TOKEN: token,
    DAVUDOV_USERDATA: installPath('var', 'demo', 'user'),
    DAVUDOV_DSH_HOME: installPath('var', 'demo', 'agent'),
    DAVUDOV_SESSION_INDEX: installPath('var', 'demo', 'sessions.jsonl'),
    DATA_DIR: installPath('var', 'demo', 'keys'),
    APPROVAL_DIR: installPath('var', 'demo', 'approvals'),
    AUDIT_FILE: installPath('var', 'demo', 'audit', 'audit.jsonl'),
  };
}

/** The pumps that the client may use from the start. The first is called as in the pages' examples. */
function demoPumps(): EnginePump[] {
  const { grants } = seedDemoAuthz([TEMPLATE_PUMP]);
  const codes = grants.flatMap(({ scope }) => (scope as { deviceIds?: string[] }).deviceIds ?? []);
  const names = ['潜污泵03-12', '潜污泵03-12_OUT', '潜污泵03-04', '潜污泵03-04_OUT', '排水泵03-04'];
  return [...new Set(codes)].map((code, index) => ({ code, name: names[index] ?? code, online: index === 0 }));
}
