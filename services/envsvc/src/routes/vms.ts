import { asRecord, textOf } from '#common';
import { answer, type RouteContext, type RouteSpec, route } from '#server';
import { DriverRefusal, deleteVm, deployVm, rollBackVm, snapshotVm, startVm, stopVm } from '../lifecycle/actions.ts';
import { createVm } from '../lifecycle/create.ts';
import { patchVm } from '../lifecycle/patch.ts';
import type { Parts } from '../parts.ts';
import { endUnfinished, entryOf } from '../release/release.ts';
import { publicVm } from '../store/public-vm.ts';
import { notFound } from './not-found.ts';
import { inTurn } from './turns.ts';

export function vmRoutes(parts: Parts): RouteSpec[] {
  const { store } = parts;
  /** Nobody waits for a turn to hear that there is no such environment. */
  const known = { caller: ({ params }: RouteContext) => store.take(params.id!) };
  const action = (name: string, act: (id: string, body: Record<string, unknown>) => unknown) =>
    route(
      'POST',
      `/env/vms/:id/${name}`,
      known,
      inTurn(parts, async ({ params, body }) => {
        await endUnfinished(parts, params.id!);
        return act(params.id!, asRecord(body));
      }),
    );

  return [
    route('GET', '/env/vms', {}, ({ query }) => {
      const vms = store.vms().filter(({ appId }) => !query.appId || appId === query.appId);
      return { count: vms.length, vms: vms.map(publicVm) };
    }),
    route(
      'POST',
      '/env/vms',
      {},
      inTurn(parts, ({ body }) => answer({ status: 201, data: publicVm(createVm(parts, asRecord(body))) })),
    ),
    route(
      'PATCH|PUT',
      '/env/vms/:id',
      { caller: ({ params }) => store.take(params.id!, '环境') },
      inTurn(parts, ({ params, body }) => publicVm(patchVm(parts, params.id!, asRecord(body)))),
    ),
    route('GET', '/env/vms/:id', known, ({ caller }) => publicVm(caller)),
    route('GET', '/env/vms/:id/snapshots', known, ({ caller }) => {
      const { id, snapshots } = publicVm(caller);
      return { vmId: id, snapshots };
    }),
    route(
      'DELETE',
      '/env/vms/:id',
      known,
      inTurn(parts, async ({ params }) => {
        await deleteVm(parts, params.id!);
        return { deleted: params.id };
      }),
    ),
    action('start', async (id) => publicVm(await startVm(parts, id))),
    action('stop', async (id) => publicVm(await stopVm(parts, id))),
    action('snapshot', async (id, body) => {
      const { snapshot, vm } = await snapshotVm(parts, id);
      return { snapshot, vm: publicVm(vm), note: textOf(body.note) || null };
    }),
    action('rollback', async (id, body) => {
      const { restored, vm } = await rollBackVm(parts, id, body);
      return { restored, vm: publicVm(vm) };
    }),
    action('deploy', async (id, body) => {
      try {
        const vm = await deployVm(parts, id, body);
        return { deployed: true, vm: publicVm(vm), entry: entryOf(vm) };
      } catch (error) {
        if (!(error instanceof DriverRefusal)) throw error;
        const { reason } = error.result;
        return answer({ status: 501, body: { code: 501, reason, message: error.message } });
      }
    }),
  ];
}

const ANY_ACTION = /^\/env\/vms\/(?<id>[^/]+)(?:\/(?:start|stop|snapshot|rollback|deploy|snapshots|release))?$/;

/** What an environment doesn't do. It comes last; whoever asks for one that doesn't exist is told so. */
export function otherVmRoutes({ store }: Parts): RouteSpec[] {
  return [
    route('*', ANY_ACTION, { body: 'none' }, ({ req, params }) => {
      store.take(params.id!);
      throw notFound(req);
    }),
  ];
}
