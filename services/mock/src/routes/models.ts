import { textOf } from '#common';
import { route, routeGroup } from '#server';
import { featureForm } from '../http.ts';
import { chooseModel, modelList, modelSettings } from '../settings/models.ts';

export const routes = routeGroup({ envelope: featureForm }, [
  route('GET', '/models', {}, () => modelList()),
  route('GET', '/config/model', {}, () => modelSettings()),
  route('POST', '/config/model', {}, ({ body }) => chooseModel(textOf(body?.model))),
]);
