// Reads from the real IoT platform through its connector and prints what came, as evidence. It changes nothing there.
// The token comes from the environment alone, so that it stays out of command histories and files.
import { describeError, installPath } from '#common';
import { checkPlatform } from './iot-connector/check.ts';
import { loadConnector } from './iot-connector/modules.ts';

const base = process.env.IOT_BASE?.trim() ?? '';
const token = process.env.IOT_TOKEN?.trim() ?? '';
const missing = [base ? [] : 'IOT_BASE', token ? [] : 'IOT_TOKEN'].flat();

if (missing.length) {
  console.error(`缺环境变量：${missing.join(' + ')}`);
  console.error(
    '例：IOT_BASE=https://<平台地址> IOT_TOKEN=<AppToken> node scripts/run.mjs scripts/iot-connector-live.ts',
  );
  process.exitCode = 2;
} else {
  process.exitCode = (await look()) ? 0 : 1;
}

async function look(): Promise<boolean> {
  // What the platform or the connector says may repeat the token.
  const hidden = (text: string) => text.replaceAll(token, '***');
  try {
    const connector = await loadConnector(installPath('connectors/iot-platform/src'));
    return await checkPlatform(connector, { base, token }, (line) => console.log(hidden(line)));
  } catch (error) {
    const { code = 'error', detail } = error as { code?: string; detail?: unknown };
    console.error(hidden(`\n结果：失败 — ${code} ${describeError(error)}`));
    if (detail !== undefined) console.error(hidden(`detail: ${JSON.stringify(detail)}`));
    return false;
  }
}
