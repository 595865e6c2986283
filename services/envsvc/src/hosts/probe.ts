import { setTimeout as wait } from 'node:timers/promises';
import { askHealth } from '../adapters/health.ts';

const TRIES = 3;

/** The status with which a back end on this machine answers its health check, once it answers well. */
export async function probePort(port: number | null): Promise<number> {
  for (let n = 0; port && n < TRIES; n++) {
    const { status } = await askHealth(port, 1500);
    if (status > 0 && status < 400) return status;
    await wait(300);
  }
  throw new Error(`端口 ${port} 的健康检查三次都没通过`);
}
