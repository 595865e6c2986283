/*
 * Passes the calls about models to the settings module; a choice goes through `textOf` first,
 * since the body may be missing or hold something else.
 */
import { textOf } from '#common';
import * as calls from '#contracts/settings';
import { routeGroup, serve } from '#server';
import { featureForm } from '../http.ts';
import { chooseModel, modelList, modelSettings } from '../settings/models.ts';

export const routes = routeGroup({ envelope: featureForm }, [
  serve(calls.modelList, {}, () => modelList()),
  serve(calls.modelSettings, {}, () => modelSettings()),
  serve(calls.chooseModel, {}, ({ body }) => chooseModel(textOf(body?.model))),
]);
