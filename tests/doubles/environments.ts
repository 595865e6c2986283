import type { TestContext } from 'node:test';
import { newId, Refusal, textOf } from '#common';
import { createService, proxyRequest, type RouteContext, requestedUrl, route } from '#server';
import { serve } from '../support.ts';

/** Stands for the environment service. It knows machines and one token, but no people, and starts no back end itself. */
export interface EnvironmentsDouble {
  url: string;
  token: string;
  vms: EnvironmentRecord[];
  /** Every request that showed the token, oldest first. */
  requests: string[];
  /** Each change waits for it; one that rejects with a `Refusal` fails with its reason. */
  work: (action: string, vm: EnvironmentRecord) => Promise<void> | void;
}

export interface EnvironmentRecord {
  id: string;
  name: string;
  appId: string | null;
  appVersion: string | null;
  envType: 'dev' | 'test' | 'staging' | 'prod';
  status: 'running' | 'stopped';
  port: number | null;
  ownerId: string | null;
}

const STATUS = {
  env_token_invalid: 401,
  vm_not_found: 404,
  not_found: 404,
  start_failed: 500,
  deploy_failed: 500,
  internal_error: 500,
  app_backend_not_deployed: 502,
  app_backend_unreachable: 502,
  driver_unavailable: 503,
};

export async function startEnvironments(t: TestContext): Promise<EnvironmentsDouble> {
  const service: EnvironmentsDouble = { url: '', token: newId('', 32), vms: [], requests: [], work: () => {} };
  const vmOf = ({ params }: RouteContext) => {
    const found = service.vms.find(({ id }) => id === params.id);
    if (found) return found;
    throw new Refusal('vm_not_found', `虚机不存在：${params.id}`);
  };

  async function change(ctx: RouteContext) {
    const vm = vmOf(ctx);
    const action = ctx.params.action!;
    await service.work(action, vm);
    if (action === 'start') vm.status = 'running';
    else if (action === 'stop') vm.status = 'stopped';
    else if (action === 'snapshot') return { snapshot: { id: newId('s_', 6), appVersion: vm.appVersion }, vm };
    else if (action === 'deploy') {
      Object.assign(vm, { appId: ctx.body.appId, appVersion: ctx.body.version, status: 'running' });
      return { deployed: true, vm };
    } else throw new Refusal('not_found', `未映射路径：${ctx.req.method} ${ctx.req.url}`);
    return vm;
  }

  async function callBackend({ req, res, params }: RouteContext): Promise<void> {
    const vm = service.vms.find((one) => one.appId === params.appId && one.status === 'running' && one.port);
    if (!vm) throw new Refusal('app_backend_not_deployed', `应用后端未部署或未运行：${params.appId}`);
    const place = `http://127.0.0.1:${vm.port}/${params.rest || 'health'}${requestedUrl(req)?.search}`;
    const fault = await proxyRequest(req, res, new URL(place), { pass: ['accept', 'content-type'] });
    if (fault) throw new Refusal('app_backend_unreachable', `应用后端不可达：${fault}`);
  }

  const { handle } = createService({
    envelope: {
      success: (data) => ({ code: 0, message: 'success', data }),
      refusal: ({ status, reason, message }) => ({ code: status, reason, message }),
    },
    statuses: STATUS,
    admit: ({ req }) => {
      if (textOf(req.headers['x-env-token']) !== service.token) {
        throw new Refusal('env_token_invalid', '缺少或错误的 X-Env-Token');
      }
      service.requests.push(`${req.method} ${req.url}`);
    },
    routes: [
      route('GET', '/env/vms', {}, ({ query }) => {
        const vms = service.vms.filter(({ appId }) => !query.appId || appId === query.appId);
        return { count: vms.length, vms };
      }),
      route('GET', '/env/vms/:id', {}, vmOf),
      route('GET', '/env/vms/:id/snapshots', {}, (ctx) => ({ vmId: vmOf(ctx).id, snapshots: [] })),
      route('DELETE', '/env/vms/:id', {}, (ctx) => {
        service.vms.splice(service.vms.indexOf(vmOf(ctx)), 1);
        return { deleted: ctx.params.id };
      }),
      route('POST', '/env/vms/:id/:action', {}, change),
      route('*', '/env/apps/:appId/api', { raw: true }, callBackend),
      route('*', '/env/apps/:appId/api/*rest', { raw: true }, callBackend),
    ],
  });
  service.url = await serve(t, handle);
  return service;
}
