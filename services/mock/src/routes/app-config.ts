/*
 * Serves the data key of a workspace app: its status, writing it back, and requesting one or
 * withdrawing the request. Withdrawing looks the app up first, although only the request id is
 * handed on.
 */
import * as calls from '#contracts/app-keys';
import { answer, type Envelope, type RouteContext, routeGroup, serve } from '#server';
import { requestData, withdrawRequest } from '../apps/data/key-requests.ts';
import { dataKeyStatus } from '../apps/data/key-status.ts';
import { writeKeyBack } from '../apps/data/key-write-back.ts';
import { appNamed } from '../apps/folders.ts';
import { featureForm, statusForm } from '../http.ts';
import { relayed } from '../market/refusal.ts';

const keyForm: Envelope = {
  ...featureForm,
  // An unknown app is refused in feature form, every other reason in status form.
  refusal: (refused) => (refused.reason === 'app_not_found' ? featureForm : statusForm).refusal(refused),
};

/**
 * Replaces the success form alone; refusals still follow keyForm.
 */
const refreshForm: Envelope = { ...keyForm, success: (data) => ({ code: 0, data }) };

export const routes = routeGroup({ envelope: keyForm }, [
  serve(calls.dataKeyStatus, {}, (ctx) => dataKeyStatus(appIn(ctx))),
  serve(calls.writeKeyBack, { envelope: refreshForm }, ({ params }) => relayed(() => writeKeyBack(params.name))),
  serve(calls.requestAppKey, {}, (ctx) => relayed(async () => answer(await requestData(appIn(ctx), ctx.body)))),
  serve(calls.withdrawAppKeyRequest, {}, (ctx) =>
    relayed(async () => appIn(ctx) && answer(await withdrawRequest(ctx.params.id))),
  ),
]);

function appIn({ params }: Pick<RouteContext, 'params'>) {
  return appNamed(params.name!);
}
