import { consoleSession, type Reply, type RequestOptions, request } from '#kit';

declare global {
  interface Window {
    /** Who has opened the page; the market writes it in. */
    ENV_AUTH?: { name?: string; env?: string };
    ENV_RO?: boolean;
  }
}

const SIGN_IN = '/market/user/?redirect=%2Fenv%2Fadmin%2F';
/** For whoever is signed in with an account that may not see the environments: the account page would send them back. */
export const SIGN_IN_ANEW = `${SIGN_IN}&switch=1`;

const { name = '', env = 'admin' } = window.ENV_AUTH ?? {};

/** Viewers may look, and nothing else; the market refuses it too. */
export const isReadOnly = window.ENV_RO === true || env === 'viewer';
export const RO_TIP = '只读权限，联系管理员分配 services.env=admin';

export const session = consoleSession({
  who: async () => ({
    name: `统一账号 ${name}`.trim(),
    role: isReadOnly ? '· 只读' : undefined,
    hint: `统一账号会话（环境权限 ${env}）`,
  }),
  signIn: leave,
  signOut: () => request('/env/admin/logout', { method: 'POST' }),
});

export const rightsText = isReadOnly ? 'services.env = viewer' : '市场 ops/admin 或 services.env = admin';

function leave(): void {
  location.assign(SIGN_IN);
}

let hasSeen = false;

/** The environments could be listed. Whoever is turned away from now on was signed in, and isn't any more. */
export function noteSeen(): void {
  hasSeen = true;
}

/** How the market is asked. Some may open the page and not list environments: they are told so, not sent round in circles. */
export async function send(address: string, options: RequestOptions): Promise<Reply<unknown>> {
  const reply = await request(address, options);
  if (reply.status === 401 && hasSeen) leave();
  return reply;
}
