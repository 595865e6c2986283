/*
 * Puts together what is known of a single app: its states, listing, deployments, reviews and
 * blockers. `appInWhole` makes the part that administrators and the developer share, and
 * `centerApp` adds to it what only administrators get. `appBlockers` answers the narrower question
 * of what is still in the way. All of them take the facts about environments as fetched once by
 * the caller or at the start, so one answer doesn't mix two moments.
 */
import type { AppSummary } from '#contracts/market-apps';
import { STATE_LABELS } from '#contracts/market-center';
import type { PublicDev } from '#contracts/market-people';
import { reviewStep } from '../admin/overview.ts';
import { ownerIdOf } from '../apps/owners.ts';
import { existingApp } from '../apps/store/known-app.ts';
import { readCatalog } from '../catalog.ts';
import type { EnvironmentClient } from '../environment-service/client.ts';
import { getListing, lastDecision } from '../listings.ts';
import { readMeta } from '../store.ts';
import { buildBlockers, gateOf } from './blockers.ts';
import { type EnvFacts, envFacts } from './facts.ts';
import { ENV_TYPE_SPEC } from './fixed.ts';
import { appAudit, developerIndex, headOf, ownerOfId, versionHead } from './reading.ts';
import { fourStates, listingOf } from './states.ts';

const MOST_ALERTS = 5;

/** Everything about one app, for administrators. */
export async function centerApp(dataRoot: string, environments: EnvironmentClient, appId: string) {
  const app = await existingApp(dataRoot, appId);
  // None of the three depends on another, so they are awaited together.
  const [facts, developers, audit] = await Promise.all([
    envFacts(environments, 'releases', 'alerts'),
    developerIndex(dataRoot),
    appAudit(dataRoot, appId, 8),
  ]);
  const whole = await appInWhole(dataRoot, app, facts, developers);
  const { states, deploy, listing } = whole;
  const { category, tags, featured, changelog } = states.catalog;
  // An app without versions gives undefined here, and then a `latest` of null and no gates.
  const decided = app.versions[0] && lastDecision(app.versions[0]);
  const ownEnvs = deploy.envs.map(({ envId }) => envId);
  // An alert is tied to the app only through its text, which must mention the id of one of the
  // app's environments. Without environments, or without alerts in the facts, the list is empty.
  const alerts = (facts.alerts ?? []).filter(({ message }) => ownEnvs.some((id) => message.includes(id)));
  // `whole` is spread first, and `app`, `listing` and `deploy` then replace its parts with fuller
  // ones; `states`, `blockers` and `ready` pass through unchanged.
  return {
    ...whole,
    app: { ...whole.app, state: states.app.state, stateLabel: states.app.label, category, tags, featured },
    versions: await Promise.all(
      app.versions.map(async (row) => ({
        ...versionHead(row),
        publishedAt: row.publishedAt,
        trusted: row.trusted,
        kind: row.kind,
        ownerId: (await readMeta(dataRoot, appId, row.version))?.ownerId ?? null,
      })),
    ),
    review: {
      pending: app.versions.some(({ status }) => status === 'review'),
      latest: decided ? reviewStep(decided) : null,
      gates: decided?.checks ?? [],
    },
    listing: { ...listing, tags, category, featured, changelog },
    deploy: { ...deploy, alerts: alerts.slice(0, MOST_ALERTS) },
    grants: { keyHints: { available: false, reason: 'stage4_data_service' } },
    audit,
  };
}

/** Why an app isn't online in its newest version. */
export async function appBlockers(dataRoot: string, environments: EnvironmentClient, appId: string) {
  const app = await existingApp(dataRoot, appId);
  // Alerts play no part in blockers, so only releases are asked for.
  const facts = await envFacts(environments, 'releases');
  return {
    appId,
    ...buildBlockers(app, readCatalog(dataRoot), facts),
    notes: [
      'envType 由建环境时手选（dev/test/staging/prod），系统不推断；未分类环境会阻塞生产门控。',
      'env_type_unclassified / no_prod_env / prod_not_deployed 是真实判定，不再有 deploy_gate_pending 占位。',
      '外链应用（type=external）不产生部署类阻塞。',
    ],
  };
}

/** What administrators and the app's developer are both shown. */
export async function appInWhole(
  dataRoot: string,
  app: AppSummary,
  facts: EnvFacts,
  developers: Map<string, PublicDev>,
) {
  // The catalogue and the listing are read once and handed on, so that states and blockers rest on
  // the same data.
  const catalog = readCatalog(dataRoot);
  const record = getListing(dataRoot, app.appId);
  const states = fourStates(app, catalog, facts, record);
  const { ready, blockers, completeness, prodGate } = buildBlockers(app, catalog, facts);
  // Needs the completeness worked out by `buildBlockers`, which therefore has to run first.
  const { state, currentVersion, autoFollow } = listingOf(app, facts, completeness.percent, record);
  const { category, tags } = states.catalog;
  return {
    app: {
      ...headOf(app),
      description: app.description,
      owner: ownerOfId(await ownerIdOf(dataRoot, app), developers),
      categoryName: category.name,
      tagNames: tags.map(({ name }) => name),
    },
    states,
    listing: {
      state,
      label: STATE_LABELS.listing[state],
      currentVersion,
      visibility: 'all',
      completeness,
      ...gateOf(state, completeness, prodGate),
      prodGate,
      autoFollow,
    },
    deploy: { ...states.deploy, envType: states.deploy.prod?.envType ?? null, envTypeSpec: ENV_TYPE_SPEC },
    blockers,
    ready,
  };
}
