import { answer, type Envelope, type RouteContext, route, routeGroup } from '#server';
import { requestData, withdrawRequest } from '../apps/data/key-requests.ts';
import { dataKeyStatus } from '../apps/data/key-status.ts';
import { writeKeyBack } from '../apps/data/key-write-back.ts';
import { appNamed } from '../apps/folders.ts';
import { featureForm, statusForm } from '../http.ts';
import { relayed } from '../market/refusal.ts';

const keyForm: Envelope = {
  ...featureForm,
  refusal: (refused) => (refused.reason === 'app_not_found' ? featureForm : statusForm).refusal(refused),
};

export const routes = routeGroup({ envelope: keyForm }, [
  route('GET', '/apps/:name/data-key', {}, (ctx) => dataKeyStatus(appIn(ctx))),
  route('POST', '/apps/:name/data-key/refresh', {}, ({ params }) =>
    relayed(async () => answer({ body: { code: 0, data: await writeKeyBack(params.name!) } })),
  ),
  route('POST', '/apps/:name/data-key/requests', {}, (ctx) =>
    relayed(async () => answer(await requestData(appIn(ctx), ctx.body))),
  ),
  route('POST', '/apps/:name/data-key/requests/:id/withdraw', {}, (ctx) =>
    relayed(async () => appIn(ctx) && answer(await withdrawRequest(ctx.params.id!))),
  ),
]);

function appIn({ params }: RouteContext) {
  return appNamed(params.name!);
}
