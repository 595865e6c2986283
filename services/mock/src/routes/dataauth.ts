import { isLoopbackAddress, textOf } from '#common';
import type { RouteContext } from '#server';
import { type Answer, answerRoute, refusal } from '../plane/answer.ts';
import { adminRoutes } from '../plane/caller.ts';
import {
  createDevKey,
  createGrant,
  createKey,
  endKey,
  replaceKey,
  showGrantHistory,
  showKeys,
  verifyKey,
} from '../plane/data-keys.ts';

const adminRoute = adminRoutes(
  refusal(403, 'admin_required', '需要管理员身份（x-davudov-token 的 admin 账号，或 x-data-auth-admin）'),
);

export const routes = [
  adminRoute('POST', '/dataauth/keys', ({ body }, admin) => createKey(body, admin)),
  adminRoute('GET', '/dataauth/keys', ({ query }) => showKeys(query)),
  adminRoute('POST', '/dataauth/keys/:keyId/revoke', ({ params, body }, admin) =>
    endKey(params.keyId!, admin, textOf(body?.reason)),
  ),
  adminRoute('POST', '/dataauth/keys/:keyId/rotate', ({ params, body }, admin) =>
    replaceKey(params.keyId!, admin, body?.graceHours),
  ),
  adminRoute('GET', '/dataauth/grants', ({ query }) => showGrantHistory(query)),
  adminRoute('POST', '/dataauth/grants', ({ body }, admin) => createGrant(body, admin)),
  answerRoute('GET', '/dataauth/verify', ({ req }) => verifyKey(textOf(req.headers['x-data-api-key']))),
  answerRoute('POST', '/dataauth/devkey', issueDevKey),
];

function issueDevKey({ req, query }: RouteContext): Answer | Promise<Answer> {
  if (process.env.DATA_DISABLE_DEVKEY === '1') {
    return refusal(403, 'devkey_disabled', '本实例已禁用开发 KEY 签发');
  }
  if (!isLoopbackAddress(req.socket.remoteAddress)) {
    return refusal(403, 'devkey_loopback_only', '开发 KEY 只允许从本机回环地址签发');
  }
  return createDevKey(textOf(query.appId) || 'demo-app');
}
