/*
 * Builds sample environments and requests as plain data, dated back from a single clock reading
 * taken when the module loads. Requests start as pending ones from `newRequest`; those already
 * decided spread that result and override the fields that their decision changes, the history
 * included. The records refer to one another: the approved request carries the id of the first
 * environment, and the usage in `OVERVIEW` is the sum over the environments. A change to one list
 * therefore often needs a matching change in another.
 */
import type { EnvRequest, EnvRequestStep, MyEnvRow } from '#contracts/market-environments';

/**
 * Code that needs a full `MyEnvRow` has to add these three fields itself.
 */
export type SampleEnvironment = Omit<MyEnvRow, 'healthy' | 'envTypeSource' | 'hostId'>;
/**
 * Without the label, a record that overrides `status` can't keep a label of the former status.
 */
export type SampleRequest = Omit<EnvRequest, 'statusLabel'>;

export const DEVELOPER = { id: 'dev-1', name: '示例开发者', email: 'dev@line.example' };
/**
 * Comes to `dev:dev-1`. Deployments, requests and history steps all name the developer in this
 * form, while `ADMINISTRATOR` has no prefix.
 */
export const ACTOR = `dev:${DEVELOPER.id}`;
const ADMINISTRATOR = 'ops';

/**
 * Is spread into environments and drafts, so its keys must keep the names that those records use.
 */
const DASHBOARD = { appId: 'pump-vendor-dashboard', appName: '水泵厂家故障对比大屏' };
const CONSOLE = { appId: 'pump-cs-console', appName: '泵站值班台（CS 桌面客户端）' };

/**
 * Knows no failure: an unknown or empty id gets the name of the dashboard, just as its own id
 * does.
 */
export const appNameOf = (appId: string) => (appId === CONSOLE.appId ? CONSOLE : DASHBOARD).appName;

/**
 * Read once, so that equal day counts give equal texts: the `decidedAt` of a request and the step
 * that decided it match to the millisecond.
 */
const LOADED = Date.now();
/**
 * Counts whole spans of 24 hours back from the load, not calendar days, and writes UTC. At a load
 * on the 10th at 08:00 UTC, `daysAgo(1)` is the 9th at 08:00 UTC.
 */
const daysAgo = (days: number) => new Date(LOADED - days * 86_400_000).toISOString();

/**
 * All the sample environments hold this same object, so a change made through one shows in the
 * others.
 */
const OWNER: SampleEnvironment['owner'] = {
  ownerId: DEVELOPER.id,
  name: DEVELOPER.name,
  email: DEVELOPER.email,
  unowned: false,
  source: 'env',
};

/**
 * The sizes add up to the usage in `OVERVIEW` and its host `local`: 1 + 1 + 2 = 4 processors, 512
 * + 512 + 1024 = 2048 MB, 10 + 10 + 20 = 40 GB. The stopped environment counts too. It has empty
 * texts, not null, for its version and deployment.
 */
export const ENVIRONMENTS: SampleEnvironment[] = [
  {
    envId: 'vm_e44f0738',
    name: '001',
    ...DASHBOARD,
    appVersion: '0.0.3',
    envType: 'test',
    status: 'running',
    port: 22000,
    cpu: 1,
    memMB: 512,
    diskGB: 10,
    createdAt: daysAgo(12),
    deployedBy: ACTOR,
    deployedAt: daysAgo(1),
    snapshots: 1,
    owner: OWNER,
  },
  {
    envId: 'vm_485cc4a9',
    name: 'pump-cs-console后端环境',
    ...CONSOLE,
    appVersion: '0.0.3',
    envType: 'staging',
    status: 'running',
    port: 22001,
    cpu: 1,
    memMB: 512,
    diskGB: 10,
    createdAt: daysAgo(9),
    deployedBy: ADMINISTRATOR,
    deployedAt: daysAgo(3),
    snapshots: 2,
    owner: OWNER,
  },
  {
    envId: 'vm_stopped01',
    name: 'pump-vendor-dashboard后端',
    ...DASHBOARD,
    appVersion: '',
    envType: 'test',
    status: 'stopped',
    port: 22002,
    cpu: 2,
    memMB: 1024,
    diskGB: 20,
    createdAt: daysAgo(20),
    deployedBy: '',
    deployedAt: '',
    snapshots: 0,
    owner: OWNER,
  },
];

/** What the environment service tells of its room. */
export const OVERVIEW = {
  asOf: new Date(LOADED).toISOString(),
  driver: 'mock',
  adapter: { available: true },
  usage: { vcpu: 4, memMB: 2048, diskGB: 40, vms: 3 },
  quota: { vcpu: 8, memMB: 16_384, diskGB: 400, vms: 12 },
  hosts: [
    {
      id: 'local',
      name: '本机宿主',
      driver: 'mock',
      online: true,
      cpu: 8,
      memMB: 16_384,
      diskGB: 400,
      maxVms: 16,
      usage: { vcpu: 4, memMB: 2048, diskGB: 40, vms: 3 },
      vms: 3,
    },
    {
      id: 'edge-2',
      name: '边缘节点 2',
      driver: 'docker',
      online: false,
      cpu: 4,
      memMB: 8192,
      diskGB: 200,
      maxVms: 8,
      usage: { vcpu: 0, memMB: 0, diskGB: 0, vms: 0 },
      vms: 0,
    },
  ],
  vms: [],
};

/** A request of the sample developer that nobody has decided yet. */
export function newRequest(
  id: string,
  draft: Pick<EnvRequest, 'name' | 'appId' | 'appName' | 'envType' | 'cpu' | 'memMB' | 'diskGB' | 'reason'>,
  at: string,
): SampleRequest {
  // Copies the draft field by field, so further properties of a passed object don't get in. Both
  // times and the first history step share `at`. Whoever spreads the result into a decided request
  // must replace `history` as a whole and set `attempt` to fit: a create, a reject, a resubmit and
  // a second reject make attempt 2.
  return {
    id,
    name: draft.name,
    appId: draft.appId,
    appName: draft.appName,
    envType: draft.envType,
    cpu: draft.cpu,
    memMB: draft.memMB,
    diskGB: draft.diskGB,
    reason: draft.reason,
    status: 'pending',
    ownerId: DEVELOPER.id,
    ownerName: DEVELOPER.name,
    requestedBy: ACTOR,
    requesterName: DEVELOPER.name,
    createdAt: at,
    updatedAt: at,
    decidedAt: null,
    decidedBy: null,
    rejectReason: null,
    previousRejectReason: null,
    closedReason: null,
    envId: null,
    lastError: null,
    attempt: 1,
    history: [step('create', at, ACTOR)],
  };
}

export function step(action: EnvRequestStep['action'], at: string, by: string, note = ''): EnvRequestStep {
  return { action, at, by, note };
}

/**
 * One constant serves the request's `rejectReason` and the note of its last step, so the two can't
 * drift apart. It must stand above `REQUESTS`, which reads it while the module loads.
 */
const OVER_QUOTA = '超出本项目的资源额度，请降低规格后重提';
/**
 * Is the reason of an earlier refusal, kept in `previousRejectReason`. In the abandoned request
 * `rejectReason` itself stays null.
 */
const NO_HOST = '没有宿主能放下这个规格';

/** One request in each of the five states. */
export const REQUESTS: SampleRequest[] = [
  newRequest(
    'envreq-aaaa1111',
    {
      name: 'pump-vendor-dashboard后端',
      ...DASHBOARD,
      envType: 'test',
      cpu: 2,
      memMB: 2048,
      diskGB: 20,
      reason: '联调故障对比接口',
    },
    daysAgo(2),
  ),
  {
    ...newRequest(
      'envreq-bbbb2222',
      {
        name: 'pump-cs-console后端环境',
        ...CONSOLE,
        envType: 'staging',
        cpu: 1,
        memMB: 512,
        diskGB: 10,
        reason: '上线前预发验证',
      },
      daysAgo(5),
    ),
    status: 'rejected',
    updatedAt: daysAgo(1),
    decidedAt: daysAgo(1),
    decidedBy: ADMINISTRATOR,
    rejectReason: OVER_QUOTA,
    previousRejectReason: NO_HOST,
    attempt: 2,
    history: [
      step('create', daysAgo(5), ACTOR),
      step('reject', daysAgo(4), ADMINISTRATOR, NO_HOST),
      step('resubmit', daysAgo(2), ACTOR, '规格 2C/1024MB/20G → 1C/512MB/10G、用途'),
      step('reject', daysAgo(1), ADMINISTRATOR, OVER_QUOTA),
    ],
  },
  {
    ...newRequest(
      'envreq-cccc3333',
      { name: '001', ...DASHBOARD, envType: 'test', cpu: 1, memMB: 512, diskGB: 10, reason: '日常测试' },
      daysAgo(12),
    ),
    status: 'approved',
    updatedAt: daysAgo(11),
    decidedAt: daysAgo(11),
    decidedBy: ADMINISTRATOR,
    envId: 'vm_e44f0738',
    history: [step('create', daysAgo(12), ACTOR), step('approve', daysAgo(11), ADMINISTRATOR, '环境 vm_e44f0738')],
  },
  {
    ...newRequest(
      'envreq-dddd4444',
      { name: 'pump-ops-temp', ...CONSOLE, envType: 'dev', cpu: 1, memMB: 512, diskGB: 10, reason: '临时排查' },
      daysAgo(7),
    ),
    status: 'cancelled',
    updatedAt: daysAgo(6),
    decidedAt: daysAgo(6),
    decidedBy: ACTOR,
    history: [step('create', daysAgo(7), ACTOR), step('cancel', daysAgo(6), ACTOR)],
  },
  {
    ...newRequest(
      'envreq-eeee5555',
      {
        name: 'pump-big-screen-prod-like',
        ...DASHBOARD,
        envType: 'staging',
        cpu: 4,
        memMB: 4096,
        diskGB: 40,
        reason: '大屏压测',
      },
      daysAgo(15),
    ),
    status: 'abandoned',
    updatedAt: daysAgo(10),
    decidedAt: daysAgo(10),
    decidedBy: ACTOR,
    previousRejectReason: NO_HOST,
    closedReason: '',
    history: [
      step('create', daysAgo(15), ACTOR),
      step('reject', daysAgo(14), ADMINISTRATOR, NO_HOST),
      step('abandon', daysAgo(10), ACTOR),
    ],
  },
];
