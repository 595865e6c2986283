// Stands in for the IoT engine on a machine that has none: node scripts/run.mjs scripts/stub-engine.ts, then ENGINE_BASE=<its address>
import { createServer } from 'node:http';
import { DEFAULT_DEVICE, engineListener } from '#tests/doubles/engine';

const host = process.env.ENGINE_STUB_HOST || '127.0.0.1';
const port = Number(process.env.ENGINE_STUB_PORT || 18012);
const device = process.env.ENGINE_STUB_DEVICE || DEFAULT_DEVICE;
/** Also sends what some engines leave out, such as the quality of values. */
const complete = process.env.ENGINE_STUB_COMPLETE === '1';

createServer(engineListener(device, { complete })).listen(port, host, () => {
  console.log(`[stub-engine] http://${host}:${port}  设备=${device}（这是替身，不是真 Engine）`);
});
