import { type Call, type PathValues, requestOf } from '#contracts/call';
import { type RequestOptions, request as send, tabStore } from '#kit';

declare global {
  interface Window {
    __DAVUDOV_SSO__?: boolean;
  }
}

/**
 * Whether the market serves this page. It has signed the user in and adds the service's token itself; else the operator
 * types it.
 */
export const signedOn = Boolean(window.__DAVUDOV_SSO__);

const DATA = signedOn ? '/market/data-admin/v1' : '/data/v1';
const DIRECT = /^\/data\/v1/;
const TOKEN = 'data-admin-token';

/** Longer than the market itself waits: its words say more than a time limit here. */
const LIMIT_MS = 60_000;

/** Why a call came to nothing; the message is for the user. */
export class ApiError extends Error {
  /** The HTTP status, or the code in the reply; 0 when none came. */
  readonly status: number;
  // biome-ignore lint/suspicious/noExplicitAny: a refusal is anything until its reader has looked at it
  readonly body: any;

  constructor(message: string, status: number, body: unknown = null) {
    super(message);
    this.status = status;
    this.body = body;
  }

  /** The login is missing, or may not do this. */
  get refused(): boolean {
    return this.status === 401 || this.status === 403;
  }
}

interface CallOptions extends RequestOptions {
  /** A 401 concerns this call alone, not the login. */
  allow401?: boolean;
}

type Manner = Omit<CallOptions, 'method' | 'body'>;

// biome-ignore lint/suspicious/noExplicitAny: whoever asks by a declared call knows what it gives
async function request<T = any>(url: string, { allow401, ...options }: CallOptions = {}): Promise<T> {
  const headers = { ...tokenHeader(), ...options.headers };
  const { status, body, message } = await send(url, { timeoutMs: LIMIT_MS, ...options, headers });
  if (status >= 200 && status < 300) return body;
  if (status === 401 && signedOn && !allow401) location.replace('/data/admin/login');
  throw new ApiError(message || body?.reason || body?.error || `HTTP ${status}`, status, body);
}

/** A call to the market, which knows who approves and what the apps are called. Some replies are the data service's. */
export async function askMarket<Sent, Given>(
  call: Call<Sent, Given>,
  values: PathValues = {},
  sent?: Sent,
  options?: Manner,
): Promise<Given> {
  const { address, ...how } = requestOf(call, values, sent);
  const reply = await request(address, { ...options, ...how });
  if (reply?.code) throw new ApiError(reply.message || reply.reason || '操作失败', reply.code, reply);
  return reply?.data ?? reply;
}

/** A call to the data service; gives what its reply is about. */
export async function askData<Sent, Given>(
  call: Call<Sent, Given>,
  values: PathValues = {},
  sent?: Sent,
  options?: Manner,
): Promise<Given> {
  const { address, ...how } = requestOf(call, values, sent);
  const reply = await request(address.replace(DIRECT, DATA), { ...options, ...how });
  if (reply?.code) throw new ApiError(reply.reason || reply.message || `错误 ${reply.code}`, reply.code, reply);
  return reply?.data ?? reply;
}

/** A file that the data service writes. Refusing it never ends the login. */
export function dataFile(path: string): Promise<Response> {
  return fetch(DATA + path, { headers: tokenHeader() });
}

const tokenField = () => document.querySelector<HTMLInputElement>('#admin-token');

/** What stands in the field goes before what this tab has kept. */
export function adminToken(): string {
  if (signedOn) return '';
  return tokenField()?.value.trim() || tabStore.get(TOKEN)?.trim() || '';
}

export function keepToken(): void {
  tabStore.set(TOKEN, adminToken());
}

export function forgetToken(): void {
  tabStore.remove(TOKEN);
  const field = tokenField();
  if (field) field.value = '';
}

function tokenHeader(): Record<string, string> {
  const token = adminToken();
  return token ? { 'x-data-admin': token } : {};
}
