import { type FetchResult, fetchJson, inTries } from '#common';

export const healthUrl = (port: number) => `http://127.0.0.1:${port}/health`;

/** Asks a back end on this machine how it is. */
export function askHealth(port: number, timeoutMs: number): Promise<FetchResult> {
  return fetchJson(healthUrl(port), { timeoutMs, redirect: 'manual' });
}

const TRIES = 3;

/** The status with which a back end on this machine answers its health check, once it answers well. */
export async function probePort(port: number | null): Promise<number> {
  const probe = async () => {
    const { status } = await askHealth(port!, 1500);
    return { ok: status > 0 && status < 400, status };
  };
  const { ok, status } = port ? await inTries(TRIES, 300, probe) : { ok: false, status: 0 };
  if (!ok) throw new Error(`端口 ${port} 的健康检查三次都没通过`);
  return status;
}
