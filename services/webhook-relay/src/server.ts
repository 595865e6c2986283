import { describeError, numberOf } from '#common';
import { endOnSignal, outliveFaults } from '#server';
import { loadConfig } from './config.ts';
import { createRelay } from './service.ts';

const VERSION = '0.1.0';

const config = loadConfig(process.env);
const host = process.env.RELAY_HOST || '127.0.0.1';
const port = numberOf(process.env.RELAY_PORT) || 18_340;

const running = await createRelay(config)
  .listen({ host, port })
  .catch((error) => {
    console.error(`[relay] 监听失败 ${host}:${port} — ${describeError(error)}`);
    process.exit(1);
  });
outliveFaults('relay');
endOnSignal(running);

const targets = config.targets.map(({ type = 'generic', id = type }) => `${id}:${type}`);
console.log(`[davudov-webhook-relay] ${VERSION} 监听 http://${host}:${port}`);
console.log(
  `[relay] targets=${targets.length}（${targets.join(', ') || '未配置'}）token=${config.token ? 'on' : 'off'}`,
);
