import type { RouteSpec } from '#server';
import { dataSignInRoutes } from '../back-office/data-sign-in.ts';
import { environmentDoor } from '../doors/environments.ts';
import { serviceDoors } from '../doors/services.ts';
import type { Parts } from '../parts.ts';
import { aboutRoutes } from './about.ts';
import { accountRoutes } from './accounts.ts';
import { accountAdminRoutes } from './accounts-admin.ts';
import { adminRoutes } from './admin.ts';
import { catalogRoutes } from './admin-catalog.ts';
import { appDataRoutes } from './app-data.ts';
import { appKeyRequestRoutes } from './app-key-requests.ts';
import { appKeyRoutes } from './app-keys.ts';
import { centerRoutes } from './center.ts';
import { consoleRoutes } from './console.ts';
import { dataServiceRoutes } from './data-service.ts';
import { deliveryRoutes } from './delivery.ts';
import { developerRoutes } from './developers.ts';
import { developerAdminRoutes } from './developers-admin.ts';
import { envAdminRoutes } from './env-admin.ts';
import { envRequestRoutes } from './env-requests.ts';
import { myEnvironmentRoutes } from './my-environments.ts';
import { pageRoutes } from './pages.ts';
import { pipelineRoutes } from './pipeline.ts';
import { publicAppRoutes } from './public-apps.ts';
import { releaseRoutes } from './releases.ts';
import { signingKeyRoutes } from './signing-key.ts';
import { stagingRoutes } from './staging.ts';
import { submissionRoutes } from './submissions.ts';
import { uploadRoutes } from './uploads.ts';

/** The first route that fits takes a request, so what has a name of its own stands before what takes any. */
export function allRoutes(parts: Parts): RouteSpec[] {
  const features = [
    dataSignInRoutes,
    envAdminRoutes,
    envRequestRoutes,
    environmentDoor,
    serviceDoors,
    pageRoutes,
    aboutRoutes,
    accountRoutes,
    developerRoutes,
    consoleRoutes,
    adminRoutes,
    catalogRoutes,
    accountAdminRoutes,
    developerAdminRoutes,
    appKeyRoutes,
    appKeyRequestRoutes,
    appDataRoutes,
    dataServiceRoutes,
    releaseRoutes,
    myEnvironmentRoutes,
    submissionRoutes,
    stagingRoutes,
    deliveryRoutes,
    publicAppRoutes,
    signingKeyRoutes,
    uploadRoutes,
    pipelineRoutes,
    centerRoutes, // last: it answers whatever is left below its path
  ];
  return features.flatMap((routesOf) => routesOf(parts));
}
