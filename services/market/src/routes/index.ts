/*
 * Gathers the market's routes into one ordered list. The features are functions that take the
 * shared parts and give back route specs; allRoutes calls them in a fixed order and joins the
 * results. No state is kept here: settings, identities and the like reach the handlers through the
 * parts alone. The position of a feature in the list decides which handler gets a request that
 * several patterns fit.
 */
import type { RouteSpec } from '#server';
import type { Parts } from '../parts.ts';
import { aboutRoutes } from './about.ts';
import { adminRoutes } from './admin.ts';
import { catalogRoutes } from './admin-catalog.ts';
import { deliveryRoutes } from './apps/delivery.ts';
import { pipelineRoutes } from './apps/pipeline.ts';
import { publicAppRoutes } from './apps/public-apps.ts';
import { releaseRoutes } from './apps/releases.ts';
import { signingKeyRoutes } from './apps/signing-key.ts';
import { stagingRoutes } from './apps/staging.ts';
import { submissionRoutes } from './apps/submissions.ts';
import { uploadRoutes } from './apps/uploads.ts';
import { centerRoutes } from './center.ts';
import { appDataRoutes } from './data/app-data.ts';
import { appKeyRequestRoutes } from './data/app-key-requests.ts';
import { appKeyRoutes } from './data/app-keys.ts';
import { dataServiceRoutes } from './data/data-service.ts';
import { dataSignInRoutes } from './data/sign-in.ts';
import { environmentDoor } from './doors/environments.ts';
import { serviceDoors } from './doors/services.ts';
import { envAdminRoutes } from './environments/back-office.ts';
import { myEnvironmentRoutes } from './environments/mine.ts';
import { envRequestRoutes } from './environments/requests.ts';
import { pageRoutes } from './pages.ts';
import { accountRoutes } from './people/accounts.ts';
import { accountAdminRoutes } from './people/accounts-admin.ts';
import { consoleRoutes } from './people/console.ts';
import { developerRoutes } from './people/developers.ts';
import { developerAdminRoutes } from './people/developers-admin.ts';

/** The first route that fits takes a request, so what has a name of its own stands before what takes any. */
export function allRoutes(parts: Parts): RouteSpec[] {
  // Moving an entry can change who answers. A GET for /center/assets/x.css, for example, fits a
  // file route in pageRoutes, which therefore must come before a feature that takes a whole path.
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
  // flatMap keeps both orders, that of the features and that within a feature's own list: lists of
  // two and three routes become five, the first two in front.
  return features.flatMap((routesOf) => routesOf(parts));
}
