// Everything behind the page 我的算力 in one small server, so that it shows requests in all their states without a
// single service: node scripts/run.mjs scripts/lib/env-tabs-mock.ts [<port>]
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import path from 'node:path';
import { codeRoot, isInside, isRecord, unescaped } from '#common';
import { readJsonBody, replyJson, sendFile } from '#server';
import {
  ACTOR,
  appNameOf,
  DEVELOPER,
  ENVIRONMENTS,
  newRequest,
  OVERVIEW,
  REQUESTS,
  type SampleRequest,
  step,
} from './env-tabs-records.ts';

const PAGES = path.join(codeRoot, 'apps/web/public');
const CENTER = '/market/api/v1/center';
const ANSWERED = { 'cache-control': 'no-store', 'access-control-allow-origin': '*' };

type Answer = [status: number, body: unknown];

/** The server, not listening yet. What is changed in it lasts as long as it does. */
export function createMockServer(): Server {
  // Each server changes a copy of its own. `create` also relies on `REQUESTS` keeping its length,
  // since it numbers new requests by the difference.
  const requests = structuredClone(REQUESTS);
  return createServer((req, res) => {
    // A reply may have begun when something fails, so the connection is cut instead of sending an
    // error.
    respond(req, res, requests).catch(() => res.destroy());
  });
}

/**
 * Three sources are tried in turn: the fixed answers, then those that depend on the requests, then
 * the files of the pages. The query is cut off first, so it never affects the choice.
 */
async function respond(req: IncomingMessage, res: ServerResponse, requests: SampleRequest[]): Promise<void> {
  const address = (req.url ?? '/').split('?')[0]!;
  const answered = FIXED[address] ?? (await answer(req, address, requests));
  if (answered) replyJson(res, answered[0], answered[1], ANSWERED);
  else await sendPage(req, res, address);
}

/**
 * Must stand above `FIXED`, which calls it while the module loads.
 */
const ok = (body: object): Answer => [200, { ok: true, ...body }];

const FIXED: Record<string, Answer> = {
  // without addresses of its own the page asks where it came from
  '/services': ok({ data: { mode: 'web', configured: true, center: { base: '' }, env: { base: '' } } }),
  '/auth/status': [
    200,
    {
      code: 0,
      message: 'success',
      data: {
        initialized: false,
        mode: 'market',
        currentUser: DEVELOPER.name,
        email: DEVELOPER.email,
        role: 'user',
        source: 'market',
        dataKey: true,
      },
    },
  ],
  '/brand': ok({ data: { name: 'Tarnello' } }),
  '/env/overview': ok({ data: OVERVIEW }),
  '/env/health': ok({}),
};

/**
 * Gives null for what it doesn't know, and `respond` then looks for a file of that name.
 */
async function answer(req: IncomingMessage, address: string, requests: SampleRequest[]): Promise<Answer | null> {
  if (req.method === 'GET') {
    if (address === `${CENTER}/my-envs`) return ok(myEnvironments());
    if (address === `${CENTER}/my-apps`) return ok(MY_APPS);
    if (address === `${CENTER}/my-env-requests`) return ok(myRequests(requests));
    const [, appId] = /^\/market\/api\/v1\/apps\/([^/]+)\/release$/.exec(address) ?? [];
    if (appId) return ok({ appId, version: '0.0.3', trial: { version: '0.0.4' } });
  }
  if (req.method !== 'POST' || !address.startsWith(`${CENTER}/my-env-requests`)) return null;
  // `…/my-env-requests/envreq-new101/cancel` gives the id `envreq-new101` and the action `cancel`.
  // The bare address is one character shorter than what is cut off, so its id is empty, which
  // means a new request.
  const [id, action, ...more] = address.slice(`${CENTER}/my-env-requests/`.length).split('/');
  const change = CHANGES[action ?? ''];
  // An id without an action, or anything after the action, is no address of this interface.
  if (more.length || (id && !change)) return null;
  const body = await bodyOf(req);
  if (!id) return [201, { ok: true, request: create(requests, body) }];
  const request = requests.find((known) => known.id === unescaped(id));
  if (!request) return refused(404, 'env_request_not_found', '申请单不存在');
  // A change gives an answer only when it refuses. Otherwise it has altered the request in place,
  // and that same object is sent back.
  return change!(request, body) ?? ok({ request });
}

/**
 * A body that can't be read as a JSON object counts as empty: a new request then takes the
 * defaults, and a resubmitted one keeps its values.
 */
async function bodyOf(req: IncomingMessage): Promise<Record<string, unknown>> {
  const body = await readJsonBody(req);
  return body.ok && isRecord(body.value) ? body.value : {};
}

const refused = (status: number, error: string, message: string): Answer => [status, { ok: false, error, message }];

function myEnvironments() {
  const running = ENVIRONMENTS.filter(({ status }) => status === 'running').length;
  return {
    role: 'dev',
    scope: 'own',
    canWrite: true,
    prodAllowed: false,
    summary: { total: ENVIRONMENTS.length, running, byType: {}, unowned: 0 },
    rows: ENVIRONMENTS,
    apps: [],
  };
}

const MY_APPS = {
  dev: { id: DEVELOPER.id, name: DEVELOPER.name },
  groups: {
    todo: [{ appId: 'pump-vendor-dashboard', name: appNameOf('pump-vendor-dashboard') }],
    doing: [{ appId: 'pump-cs-console', name: appNameOf('pump-cs-console') }],
    listed: [],
  },
};

/**
 * The newest change comes first; times in ISO form sort correctly as text. `toSorted` leaves the
 * list itself in the order in which requests were added.
 */
function myRequests(requests: SampleRequest[]) {
  return {
    role: 'dev',
    canWrite: true,
    canDecide: false,
    pending: requests.filter(({ status }) => status === 'pending').length,
    count: requests.length,
    requests: requests.toSorted((a, b) => b.updatedAt.localeCompare(a.updatedAt)),
  };
}

function create(requests: SampleRequest[], body: Record<string, unknown>): SampleRequest {
  const { name, appId, envType, cpu, memMB, diskGB, reason } = body;
  // A size that is missing, zero or no number falls back to its default: a `cpu` of `"4"` becomes
  // 4, and `"x"` becomes 1.
  const draft = {
    name: String(name || '未命名申请'),
    appId: String(appId || ''),
    appName: appNameOf(String(appId)),
    envType: (envType || 'test') as SampleRequest['envType'],
    cpu: Number(cpu) || 1,
    memMB: Number(memMB) || 512,
    diskGB: Number(diskGB) || 10,
    reason: String(reason || ''),
  };
  // Counts the requests made since the start, so the first gets `envreq-new101` and the second
  // `envreq-new102`. Ids stay unique because requests are only added: even an abandoned one
  // remains in the list.
  const count = requests.length - REQUESTS.length;
  const request = newRequest(`envreq-new${101 + count}`, draft, new Date().toISOString());
  requests.push(request);
  return request;
}

/** Each changes the request, or says why it can't. */
const CHANGES: Record<string, (request: SampleRequest, body: Record<string, unknown>) => Answer | undefined> = {
  // Possible only while the request waits for a decision. A cancelled one can still be resubmitted
  // or abandoned.
  cancel(request) {
    if (request.status !== 'pending') return refused(409, 'not_pending', '该申请已不在待审批状态');
    close(request, 'cancelled', 'cancel');
  },
  // The counterpart of `cancel`, for requests that were rejected or cancelled. An abandoned one is
  // accepted by none of the three changes, so it stays as it is.
  abandon(request) {
    if (!isBack(request)) return refused(409, 'not_abandonable', '待审批的请用撤回');
    close(request, 'abandoned', 'abandon');
  },
  // Puts the same request back in the queue under its old id, with the new values where the body
  // has some.
  resubmit(request, body) {
    if (!isBack(request)) return refused(409, 'not_resubmittable', '这张申请单不能再修改重提');
    const now = new Date().toISOString();
    const sizes = (['cpu', 'memMB', 'diskGB'] as const).map((key) => Number(body[key]) || request[key]);
    const [cpu, memMB, diskGB] = sizes as [number, number, number];
    // Both texts are needed before `Object.assign` overwrites the old sizes. Raising 2 cores to 4
    // gives, for example, `规格 2C/4096MB/40G → 4C/4096MB/40G` in the history.
    const before = `${request.cpu}C/${request.memMB}MB/${request.diskGB}G`;
    const after = `${cpu}C/${memMB}MB/${diskGB}G`;
    const changed = [
      ...(body.name && body.name !== request.name ? ['名称'] : []),
      ...(before === after ? [] : [`规格 ${before} → ${after}`]),
    ];
    // The new values are all worked out from the old request before any is written, so the reason
    // for the rejection can move to `previousRejectReason` while its own field is emptied. A
    // request without `attempt` counts as the first try and becomes the second.
    Object.assign(request, {
      name: body.name || request.name,
      envType: body.envType || request.envType,
      cpu,
      memMB,
      diskGB,
      reason: body.reason || request.reason,
      status: 'pending',
      attempt: (request.attempt || 1) + 1,
      updatedAt: now,
      decidedAt: null,
      decidedBy: null,
      previousRejectReason: request.rejectReason ?? request.previousRejectReason,
      rejectReason: null,
      envId: null,
      lastError: null,
    });
    request.history.push(step('resubmit', now, ACTOR, changed.join('、') || '未改字段，仅重新提交'));
  },
};

const isBack = ({ status }: SampleRequest) => status === 'rejected' || status === 'cancelled';

/**
 * Whether the request may be closed is for the caller to check. One time serves all fields and the
 * history, so that they agree.
 */
function close(request: SampleRequest, status: 'cancelled' | 'abandoned', action: 'cancel' | 'abandon'): void {
  const now = new Date().toISOString();
  Object.assign(request, { status, decidedAt: now, updatedAt: now, decidedBy: ACTOR });
  request.history.push(step(action, now, ACTOR));
}

async function sendPage(req: IncomingMessage, res: ServerResponse, address: string): Promise<void> {
  // Leading slashes go, so that the name is relative to the folder of the pages.
  const name = address === '/' ? 'env.html' : (unescaped(address) ?? '').replace(/^\/+/, '');
  const file = path.join(PAGES, name);
  // Checked on the joined path, after unescaping, because `..` may come escaped in the address and
  // would lead out of the folder.
  if (!isInside(PAGES, file)) return replyJson(res, 403, { error: 'forbidden' }, ANSWERED);
  if (await sendFile(req, res, file, { 'cache-control': 'no-store' })) return;
  res.writeHead(404, { 'content-type': 'text/plain; charset=utf-8' }).end('not found');
}

// Stands last, when all constants above have their values. Whoever imports `createMockServer`
// neither builds the pages nor opens a port, and the builder isn't even loaded.
if (import.meta.main) {
  const { buildPages } = await import('../build-pages.ts');
  await buildPages(); // else it shows the pages of the last build, or none
  const server = createMockServer();
  // Without a port on the command line, 0 lets the system pick a free one, which is why the
  // address is printed only once the server listens.
  server.listen(Number(process.argv[2] ?? 0), '127.0.0.1', () => {
    const address = server.address();
    if (isRecord(address)) console.log(`http://127.0.0.1:${address.port}/`);
  });
}
