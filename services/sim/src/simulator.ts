import { Refusal } from '#common';
import { createService, type Exchange, route, type Service } from '#server';
import { simRoutes } from './routes/index.ts';
import type { Settings } from './settings.ts';

/** The business systems as a service of their own. */
export function createSimulator(settings: Settings): Service {
  return createService({
    routes: [route('GET', '/health', {}, () => ({ status: 'up', ts: Date.now() })), ...simRoutes(settings)],
    envelope: {
      success: (data) => ({ code: 0, message: 'success', data }),
      refusal: ({ status, message }) => ({ code: status, message }),
    },
    statuses: { unauthorized: 401 },
    prepare: (res) => void res.setHeader('access-control-allow-origin', '*'), // the test panel is another server's page
    before: preflight,
    admit: ({ req }) => checkCredential(req.headers.authorization),
  });
}

function preflight({ req, res }: Exchange): boolean {
  if (req.method !== 'OPTIONS') return false;
  res.writeHead(204, {
    'access-control-allow-headers': req.headers['access-control-request-headers'] ?? 'authorization,content-type',
    'access-control-allow-methods': 'GET,POST,OPTIONS',
  });
  res.end();
  return true;
}

/** Any token will do, and none at all; but one that is sent must have the form that the real platform wants. */
function checkCredential(authorization: string | undefined): void {
  if (authorization !== undefined && !/^(AppToken|Bearer) \S+$/.test(authorization)) {
    throw new Refusal('unauthorized', 'unauthorized: malformed authorization');
  }
}
