import type { IncomingMessage, ServerResponse } from 'node:http';
import { isLoopbackUrl, Refusal, recordsIn } from '#common';
import { FROM_AN_APP } from '#contracts/app-pages';
import { askService } from '#contracts/ask-service';
import type { Unchecked } from '#contracts/call';
import { listVms, type PublicVm } from '#contracts/environments';
import { servicesConfig } from '#profile';
import { type ProxyOptions, proxyRequest, requestedUrl } from '#server';

const LOOKUP_LIMIT_MS = 3000;
const SILENCE_MS = 8000;
/** The environment service gives a back end ten seconds, and says itself what went wrong. */
const REMOTE_SILENCE_MS = 12_000;

/**
 * Passes a call on to the running back end of an app, wherever that is now. `rest` is the path there, escapes untouched.
 * It is sent once: what a back end does must not happen twice. A redirect goes back as it is, for the gateway would
 * follow it as the user.
 */
export async function callAppBackend(req: IncomingMessage, res: ServerResponse, appId: string, rest = '') {
  const service = servicesConfig().env;
  const base = service.base || 'http://127.0.0.1:8095';
  const token: Record<string, string> = service.token ? { 'x-env-token': service.token } : {};
  const search = requestedUrl(req)?.search ?? '';
  const path = `/${rest || 'health'}${search}`;
  if (!isLoopbackUrl(base)) {
    // The back end listens on the service's machine, where only the service reaches it.
    const target = new URL(`${base}/env/apps/${encodeURIComponent(appId)}/api${path}`);
    await relay(req, res, target, { headers: token, timeoutMs: REMOTE_SILENCE_MS });
    return;
  }
  const { id: vmId, port } = await findBackend(appId, base, token);
  await relay(req, res, new URL(`http://127.0.0.1:${port}${path}`), { timeoutMs: SILENCE_MS }, { vmId, port });
}

async function findBackend(appId: string, base: string, headers: Record<string, string>) {
  const reply = await askService(base, listVms, {}, { appId }, { headers, timeoutMs: LOOKUP_LIMIT_MS });
  const vms: Unchecked<PublicVm>[] = recordsIn(reply.data?.vms);
  const found = vms.find((vm) => vm.appId === appId && vm.status === 'running' && Number(vm.port) > 0);
  if (found) return found;
  throw new Refusal('app_backend_not_deployed', `应用后端未部署或未运行：${appId}`);
}

async function relay(
  req: IncomingMessage,
  res: ServerResponse,
  target: URL,
  { headers, timeoutMs }: ProxyOptions,
  place?: Record<string, unknown>,
): Promise<void> {
  res.setHeader('content-type', 'application/json; charset=utf-8'); // unless the back end names another
  const fault = await proxyRequest(req, res, target, {
    pass: [],
    passBack: ['content-type', 'content-encoding'],
    addBack: FROM_AN_APP,
    headers: { accept: 'application/json', ...headers },
    timeoutMs,
  });
  if (fault) throw new Refusal('app_backend_unreachable', `后端不可达：${fault}`, place);
}
