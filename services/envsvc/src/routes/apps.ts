import { Refusal, transportWords } from '#common';
import type { VmRecord } from '#contracts/environments';
import { type RouteContext, type RouteSpec, requestedUrl, route } from '#server';
import type { Parts } from '../parts.ts';
import { isRemote } from '../store/hosts.ts';

const TIME_LIMIT_MS = 10_000;
const MOST_BYTES = 64 << 20;

/** Calls of an app's own interface reach its running back end. */
export function appRoutes({ store }: Parts): RouteSpec[] {
  const call = (ctx: RouteContext) => callBackEnd(ctx, backEndOf(store.vms(), ctx.params.appId!));
  return ['', '/env'].flatMap((front) =>
    ['', '/*rest'].map((rest) =>
      route('*', `${front}/apps/:appId/api${rest}`, { body: 'bytes', limit: MOST_BYTES, raw: true }, call),
    ),
  );
}

type Running = VmRecord & { port: number };

/** The first one that runs on this machine, else anywhere, whatever its type. */
function backEndOf(vms: readonly VmRecord[], appId: string): Running {
  const running = vms.filter(
    (one): one is Running => one.appId === appId && one.status === 'running' && Boolean(one.port),
  );
  const vm = running.find((one) => !isRemote(one)) ?? running[0];
  if (!vm) throw new Refusal('app_backend_not_deployed', `应用后端未部署或未运行：${appId}`);
  // A port of another machine may be somebody else's on this one.
  if (isRemote(vm) && vms.some((other) => !isRemote(other) && other.port === vm.port)) {
    throw unreachable(vm, `环境在宿主 ${vm.hostId} 上`);
  }
  return vm;
}

/** Nothing of the caller's passes but the call itself: no token, no cookie. */
async function callBackEnd({ req, res, params, body }: RouteContext, vm: Running): Promise<void> {
  const headers: Record<string, string> = { accept: req.headers.accept ?? 'application/json' };
  if (req.headers['content-type']) headers['content-type'] = req.headers['content-type'];
  const target = `http://127.0.0.1:${vm.port}/${params.rest || 'health'}${requestedUrl(req)?.search ?? ''}`;
  const bodiless = req.method === 'GET' || req.method === 'HEAD' || body.length === 0;
  try {
    const reply = await fetch(target, {
      method: req.method,
      headers,
      body: bodiless ? undefined : body,
      redirect: 'manual',
      signal: AbortSignal.timeout(TIME_LIMIT_MS),
    });
    const bytes = Buffer.from(await reply.arrayBuffer());
    const location = reply.headers.get('location'); // without it a redirect leads nowhere
    res.writeHead(reply.status, {
      'content-type': reply.headers.get('content-type') ?? 'application/json; charset=utf-8',
      'content-length': bytes.length,
      ...(location ? { location } : {}),
    });
    res.end(bytes);
  } catch (error) {
    throw unreachable(vm, transportWords(error));
  }
}

function unreachable(vm: Running, why: string): Refusal {
  return new Refusal('app_backend_unreachable', `应用后端不可达：${why}`, { vmId: vm.id, port: vm.port });
}
