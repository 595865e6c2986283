// Accepts a running system by one pump: interfaces, data, rights, audit, pages, reliability and the chat.
// node scripts/run.mjs scripts/acceptance-01-02.ts [gateway] [IoT engine]
// It wants a client without a data service: ENGINE_BASE=<IoT engine> DATA_DEVKEY_WRITE=1 npm start
import { acceptDevice } from './acceptance/run.ts';
import { endWith } from './lib/checks.ts';

const [, , gateway, engine] = process.argv;
const { MOCK_BASE, ENGINE_BASE, WEB_BASE } = process.env;
const found = acceptDevice({ gateway: gateway || MOCK_BASE, engine: engine || ENGINE_BASE, pages: WEB_BASE });

await endWith(
  found.then((items) => items.every(({ state }) => state !== 'fail')),
  { says: '验收中断：', code: 1 },
);
