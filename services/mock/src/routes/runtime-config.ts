/*
 * Binds reading, saving and testing the runtime settings to their handlers under one envelope. A
 * save's body passes through asRecord before the settings code sees it.
 */
import { asRecord } from '#common';
import * as calls from '#contracts/settings';
import { routeGroup, serve } from '#server';
import { featureForm } from '../http.ts';
import { runtimeSettings, saveRuntimeSettings, testConnection } from '../settings/runtime-settings.ts';

export const routes = routeGroup({ envelope: featureForm }, [
  serve(calls.runtimeSettings, {}, () => runtimeSettings()),
  serve(calls.saveRuntimeSettings, {}, ({ body }) => saveRuntimeSettings(asRecord(body))),
  serve(calls.testModel, {}, () => testConnection()),
]);
