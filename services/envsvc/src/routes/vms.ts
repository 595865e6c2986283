/*
 * Offers the environments to callers: list, create, change, show, delete, and the actions that
 * start, stop, snapshot, roll back or deploy. Changes go through `inTurn` one after another, while
 * reads answer at once from the store. Records leave through `publicVm`, not as they are stored.
 * An action first ends a release that broke off, then does its own work in the same turn.
 */
import { asRecord, textOf } from '#common';
import type { Call, Unchecked } from '#contracts/call';
import { deployToVm } from '#contracts/environment-releases';
import * as calls from '#contracts/environments';
import { type Answer, answer, type RouteContext, type RouteSpec, route, serve } from '#server';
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
  // `act` gets the id and not the record that `known` found, because a change earlier in the queue
  // may have altered or deleted the environment meanwhile.
  const action = <Sent, Given>(
    call: Call<Sent, Given>,
    act: (id: string, body: Unchecked<Sent>) => Promise<Given | Answer<Given>>,
  ) =>
    serve(
      call,
      known,
      inTurn(parts, async ({ params, body }) => {
        // Without this the action would build on a half-finished release, and a later recovery
        // would undo it. When the host can't be reached, this returns with nothing changed and the
        // action goes on.
        await endUnfinished(parts, params.id);
        return act(params.id, asRecord(body) as Unchecked<Sent>);
      }),
    );

  return [
    serve(calls.listVms, {}, ({ query }) => {
      // No `appId`, or an empty one, lists everything; otherwise it has to match exactly.
      const vms = store.vms().filter(({ appId }) => !query.appId || appId === query.appId);
      return { count: vms.length, vms: vms.map(publicVm) };
    }),
    serve(
      calls.createVm,
      {},
      inTurn(parts, ({ body }) => answer({ status: 201, data: publicVm(createVm(parts, asRecord(body))) })),
    ),
    {
      ...serve(
        calls.changeVm,
        { caller: ({ params }) => store.take(params.id!, '环境') },
        inTurn(parts, ({ params, body }) => publicVm(patchVm(parts, params.id, asRecord(body)))),
      ),
      method: 'PATCH|PUT',
    },
    serve(calls.showVm, known, ({ caller }) => publicVm(caller)),
    serve(calls.listSnapshots, known, ({ caller }) => {
      const { id, snapshots } = publicVm(caller);
      return { vmId: id, snapshots };
    }),
    serve(
      calls.deleteVm,
      known,
      inTurn(parts, async ({ params }) => {
        // Doesn't go through `action`: there is no point in bringing an old version back up just
        // to delete it.
        await deleteVm(parts, params.id);
        return { deleted: params.id };
      }),
    ),
    action(calls.startVm, async (id) => publicVm(await startVm(parts, id))),
    action(calls.stopVm, async (id) => publicVm(await stopVm(parts, id))),
    action(calls.snapshotVm, async (id, body) => {
      const { snapshot, vm } = await snapshotVm(parts, id);
      // The note is handed back to the caller as it came and isn't passed to `snapshotVm`; a blank
      // one becomes null.
      return { snapshot, vm: publicVm(vm), note: textOf(body.note) || null };
    }),
    action(calls.rollBackVm, async (id, body) => {
      const { restored, vm } = await rollBackVm(parts, id, body);
      return { restored, vm: publicVm(vm) };
    }),
    action(deployToVm, async (id, body) => {
      try {
        const vm = await deployVm(parts, id, body);
        return { deployed: true, vm: publicVm(vm), entry: entryOf(vm) };
      } catch (error) {
        // What the driver refuses is answered as 501 with the driver's own reason. Other errors go
        // on to `inTurn`, which sorts them.
        if (!(error instanceof DriverRefusal)) throw error;
        const { reason } = error.result;
        return answer({ status: 501, body: { code: 501, reason, message: error.message } });
      }
    }),
  ];
}

/**
 * Matches `/env/vms/a1` and `/env/vms/a1/deploy`, with `a1` as the id, but not
 * `/env/vms/a1/other`. A new action needs its name here to get the same answer for a wrong method.
 */
const ANY_ACTION = /^\/env\/vms\/(?<id>[^/]+)(?:\/(?:start|stop|snapshot|rollback|deploy|snapshots|release))?$/;

/** What an environment doesn't do. It comes last; whoever asks for one that doesn't exist is told so. */
export function otherVmRoutes({ store }: Parts): RouteSpec[] {
  return [
    route('*', ANY_ACTION, { body: 'none' }, ({ req, params }) => {
      // Called for its refusal alone; the record isn't used.
      store.take(params.id!);
      throw notFound(req);
    }),
  ];
}
