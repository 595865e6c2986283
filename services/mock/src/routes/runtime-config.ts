import { asRecord } from '#common';
import { route, routeGroup } from '#server';
import { featureForm } from '../http.ts';
import { runtimeSettings, saveRuntimeSettings, testConnection } from '../settings/runtime-settings.ts';

export const routes = routeGroup({ envelope: featureForm }, [
  route('GET', '/config/runtime', {}, () => runtimeSettings()),
  route('POST', '/config/runtime', {}, ({ body }) => saveRuntimeSettings(asRecord(body))),
  route('POST', '/config/test', {}, () => testConnection()),
]);
