/*
 * Runs a data service in memory, with keys, short-lived tokens, two device capabilities and
 * requests for data. A test gets keys from `issue` and hands them to the program under test;
 * routes for apps pass through `app`, which finds the key, notes the request and gives the key to
 * the handler as `caller`. Keys, tokens and requests live in one `service` object and one map for
 * each start, so tests don't disturb each other. The test holds the same object and can look into
 * it or change it at any time.
 */
import { randomBytes } from 'node:crypto';
import type { TestContext } from 'node:test';
import { newId, Refusal, sha256, textOf } from '#common';
import { answer, createService, type RouteContext, route } from '#server';
import { serve } from '../support.ts';

/**
 * Stands for the data asset service as apps and people meet it. It believes nobody who merely says who they are: a key
 * or a data token decides, and each opens the devices that it was issued for.
 */
export interface DataServiceDouble {
  /**
   * Empty until the server listens.
   */
  url: string;
  adminToken: string;
  /**
   * Read anew at each request, so a test can set `revoked` or change `devices` between two
   * requests.
   */
  keys: IssuedKey[];
  issue(appId: string, devices: string[], kind?: IssuedKey['kind']): IssuedKey;
  /** What was asked, by which key, oldest first: `POST /data/v1/requests k_…`. */
  requests: string[];
  /** The users' requests for data. */
  wanted: Record<string, unknown>[];
}

/**
 * `key` is the secret that a caller shows, `keyId` the name derived from it that may appear in
 * records.
 */
export interface IssuedKey {
  keyId: string;
  key: string;
  appId: string;
  kind: 'app' | 'dev' | 'system';
  devices: string[];
  revoked: boolean;
}

/**
 * The HTTP status for each reason that a `Refusal` gives. `fields_missing` has no entry here, so
 * its status is up to `createService`.
 */
const STATUS = {
  unauthorized_app: 401,
  token_invalid: 401,
  token_expired: 401,
  login_required: 401,
  connector_token_invalid: 401,
  admin_required: 403,
  key_revoked: 403,
  out_of_scope: 403,
  key_not_found: 404,
  capability_not_found: 404,
};

/**
 * Each can be invoked by its id or its tool name: `device.get_properties` is also
 * `device_get_properties`.
 */
const CAPABILITIES = ['device.list', 'device.get_properties'].map((id) => ({
  id,
  tool: id.replace('.', '_'),
  title: id,
  access: 'read',
  sensitivity: 'P3',
  params: null,
}));

export async function startDataService(t: TestContext): Promise<DataServiceDouble> {
  // A token points to the id of its key and holds no copy, so revoking the key ends its tokens
  // too.
  const tokens = new Map<string, { keyId: string; endsAt: number }>();
  const service: DataServiceDouble = {
    url: '',
    adminToken: newId('', 32),
    keys: [],
    issue(appId, devices, kind = 'app') {
      const key = `qzkey_test_${appId}_${randomBytes(16).toString('hex')}`;
      // The id comes from a hash of the key, so it stays the same for that key without revealing
      // it.
      const issued = { keyId: `k_${sha256(key).slice(0, 16)}`, key, appId, kind, devices, revoked: false };
      service.keys.push(issued);
      return issued;
    },
    requests: [],
    wanted: [],
  };

  // Finds the key behind a request, shown directly or through a token, and refuses with the reason
  // that fits. The order of the checks decides which reason a caller sees.
  function keyOf({ headers }: RouteContext['req']): IssuedKey {
    const [, bearer = ''] = /^(?:Bearer|DataKey) (\S+)$/i.exec(headers.authorization ?? '') ?? [];
    // The key header wins over `Authorization` if both are sent.
    const shown = textOf(headers['x-data-api-key']) || bearer;
    if (!shown) throw new Refusal('unauthorized_app', '缺少 X-Data-API-Key 或 Authorization: Bearer <token>');
    const token = tokens.get(shown);
    // Something that looks like a token but was never issued gets a reason of its own, not that of
    // an unknown key.
    if (shown.startsWith('qztok_') && !token) throw new Refusal('token_invalid', 'token 签名校验失败');
    // A token that ends at this very millisecond has already expired.
    if (token && token.endsAt <= Date.now()) throw new Refusal('token_expired', 'token 已过期，请重新换取');
    const found = service.keys.find(({ key, keyId }) => (token ? keyId === token.keyId : key === shown));
    if (!found) throw new Refusal('unauthorized_app', 'KEY 不存在或已被替换');
    if (found.revoked) throw new Refusal('key_revoked', 'KEY 已被吊销');
    return found;
  }
  // The request is noted only once its key has been accepted, so refused ones don't appear in
  // `requests`.
  const app = ({ req }: RouteContext) => {
    const key = keyOf(req);
    service.requests.push(`${req.method} ${req.url} ${key.keyId}`);
    return key;
  };

  function issueToken({ req, body }: RouteContext) {
    if (req.headers['x-data-admin'] !== service.adminToken) throw new Refusal('admin_required', '需要管理员令牌');
    const key = service.keys.find(({ keyId }) => keyId === body?.keyId);
    if (!key) throw new Refusal('key_not_found', 'KEY 不存在');
    if (key.revoked) throw new Refusal('key_revoked', 'KEY 已被吊销');
    const token = `qztok_v1.${newId('', 32)}.${newId('', 32)}`;
    // 900,000 ms are the 900 seconds announced in `expiresIn`, so the two have to change together.
    tokens.set(token, { keyId: key.keyId, endsAt: Date.now() + 900_000 });
    return { token, keyId: key.keyId, appId: key.appId, expiresIn: 900, environmentId: 'test' };
  }

  function invoke({ params, body, caller }: RouteContext<IssuedKey>) {
    const capability = CAPABILITIES.find(({ id, tool }) => [id, tool].includes(params.capId!));
    if (!capability) throw new Refusal('capability_not_found', `没有这个能力：${params.capId}`);
    const traceId = newId('t_', 12);
    if (capability.id === 'device.list') return { devices: caller.devices.map((code) => ({ code })), traceId };
    // The arguments may stand under `params` or directly in the body.
    const deviceCode = textOf((body?.params ?? body)?.deviceCode);
    if (!caller.devices.includes(deviceCode)) throw new Refusal('out_of_scope', `不在授权范围内：${deviceCode}`);
    return { deviceCode, properties: [{ code: 'WaterLevel', name: '水位', value: 1.42 }], traceId };
  }

  const { handle } = createService({
    envelope: {
      // Successes carry code 0, while refusals repeat their HTTP status as the code.
      success: (data) => ({ code: 0, message: 'success', data }),
      refusal: ({ status, reason, message }) => ({ code: status, reason, message }),
    },
    statuses: STATUS,
    routes: [
      route('POST', '/data/v1/token', {}, issueToken),
      route('GET', '/data/v1/capabilities', { caller: app }, ({ caller }) => ({
        appId: caller.appId,
        count: CAPABILITIES.length,
        capabilities: CAPABILITIES,
      })),
      route('POST', '/data/v1/capabilities/:capId/invoke', { caller: app }, invoke),
      route('GET', '/data/v1/requests/me', { caller: app }, ({ req }) => {
        const email = textOf(req.headers['x-user-email']);
        // Without an address in the header the list isn't narrowed and holds all requests.
        const requests = service.wanted.filter(({ requester }) => !email || requester === email);
        return { count: requests.length, requests };
      }),
      route('POST', '/data/v1/requests', { caller: app }, ({ req, body, caller }) => {
        const requester = textOf(req.headers['x-user-email']);
        if (!requester) throw new Refusal('login_required', 'login_required');
        if (!body.system || !body.category || !body.purpose) {
          throw new Refusal('fields_missing', 'system/category/purpose 必填');
        }
        // Id, requester and status come after the body, so a caller can't set them through it.
        const data = { appId: caller.appId, ...body, id: newId('req_', 8), requester, status: 'pending' };
        service.wanted.push(data);
        return answer({ status: 201, data });
      }),
      route('GET', '/catalog/v1/systems', {}, () => ({ rows: [{ code: 'BAS' }] })),
      route('GET', '/catalog/gaps', {}, () =>
        answer({
          headers: {
            'content-type': 'text/csv; charset=utf-8',
            'content-disposition': 'attachment; filename="catalog-gaps.csv"',
          },
          body: '\uFEFF系统,缺口\r\n环控,3\r\n',
        }),
      ),
      route('POST', '/connectors/register', { caller: app }, ({ req }) => {
        if (req.headers['x-connector-token'] !== 'pass') throw new Refusal('connector_token_invalid', '连接器令牌不对');
        return answer({ status: 201, data: {} });
      }),
    ],
  });
  // The port is known only now, so the address is filled in last, before anybody gets the object.
  service.url = await serve(t, handle);
  return service;
}
