import { createDelivery, type Delivery } from './apps/delivery/delivery.ts';
import { createFollowing, type Following } from './apps/listings/reconcile.ts';
import { createDeployment, type Deployment } from './apps/release/deployment.ts';
import type { DataKeyChecks } from './apps/review/data-keys.ts';
import { loadSigning, type Signing } from './apps/signing/signing.ts';
import { createStaging, type Staging } from './apps/staging/staging.ts';
import { createDataChannel, type DataChannel } from './data/channel.ts';
import { createDataKeyChecks } from './data/key-check.ts';
import { type AppKeyIssuing, createAppKeyIssuing } from './data/key-issuing.ts';
import { createRequestDecisions, type RequestDecisions } from './data/request-decisions.ts';
import { createEnvironmentClient, type EnvironmentClient } from './environment-service/client.ts';
import { createEnvRequests, type EnvRequests } from './environments/requests/requests.ts';
import { createEnvScope, type EnvScope } from './envscope.ts';
import { type BackOfficeIdentities, createBackOfficeIdentities } from './people/back-office.ts';
import { createIdentities, type Identities } from './people/identities.ts';
import { type SignInCodes, signInCodes } from './people/sign-in/codes.ts';
import type { Settings } from './settings.ts';
import { ownerOf } from './store.ts';

/** What the routes of the market work with. */
export interface Parts {
  settings: Settings;
  /** Who asks. */
  identities: Identities;
  codes: SignInCodes;
  signing: Signing;
  delivery: Delivery;
  /** Who may work in the back offices of the services behind the market. */
  backOffice: BackOfficeIdentities;
  dataChannel: DataChannel;
  environments: EnvironmentClient;
  deployment: Deployment;
  /** Where versions are tried out while they are reviewed. */
  staging: Staging;
  /** Whose environments are whose, and what people may do with theirs. */
  envScope: EnvScope;
  envRequests: EnvRequests;
  /** Lets what is online follow production. */
  following: Following;
  /** Whether the data keys that apps name are good. */
  keyChecks: DataKeyChecks;
  appKeys: AppKeyIssuing;
  requestDecisions: RequestDecisions;
}

/** Throws when a key file that the settings name can't be used. */
export function createParts(settings: Settings): Parts {
  const identities = createIdentities(settings, ownerOf);
  const environments = createEnvironmentClient(settings.env);
  const backOffice = createBackOfficeIdentities(settings, identities);
  const deployment = createDeployment(settings, environments);
  const people = { identities, backOffice, environments };
  const dataChannel = createDataChannel(settings.data);
  const keyChecks = createDataKeyChecks(dataChannel);
  const appKeys = createAppKeyIssuing(settings.dataRoot, dataChannel);
  return {
    settings,
    identities,
    codes: signInCodes(),
    signing: loadSigning(settings),
    delivery: createDelivery(settings),
    backOffice,
    dataChannel,
    environments,
    deployment,
    staging: createStaging(settings, environments, deployment),
    envScope: createEnvScope(settings.dataRoot, { ...people, deployment }),
    envRequests: createEnvRequests(settings.dataRoot, people),
    following: createFollowing(settings, environments),
    keyChecks,
    appKeys,
    requestDecisions: createRequestDecisions(settings.dataRoot, { dataChannel, keyChecks, appKeys }),
  };
}
