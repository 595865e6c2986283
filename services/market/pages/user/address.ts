import { MARKET_CALLBACK } from '#contracts/accounts';

/** Why somebody opened this page, as its address says. What isn't to be trusted there counts as missing. */
export interface Visit {
  /** `logout`: end the session; `switch`: end it for another account. */
  clear: 'logout' | 'switch' | null;
  /** The right that the account before lacked. */
  denied: string;
  /** The client waits for a code at this address. */
  callback: URL | null;
  /** The page of the back office to go back to. */
  redirect: string;
  /** The client's own page, for whoever leaves without signing in. */
  clientPage: string;
}

export function readVisit(address: URL): Visit {
  const asked = address.searchParams;
  const flag = (name: string) => asked.get(name) === '1';
  const callback = asked.get('client') === 'tarnello' ? clientCallback(asked.get('redirect') ?? '', address) : null;
  const clear = flag('logout') ? 'logout' : flag('switch') ? 'switch' : null;
  return {
    clear,
    denied: asked.get('denied') ?? '',
    callback,
    redirect: callback ? '' : safeRedirectTarget(asked.get('redirect') ?? '', address),
    clientPage: safeLoopbackShell((clear ? asked.get('return') : callback?.searchParams.get('return')) ?? ''),
  };
}

/** The frame page of a client on this machine, and nothing else. */
export function safeLoopbackShell(wanted: string): string {
  const text = wanted.trim();
  if (!/^https?:\/\/(127\.0\.0\.1|localhost)(:\d+)?\/shell\.html(\?[^#]*)?$/.test(text)) return '';
  const page = URL.parse(text);
  return page && isLoopback(page) && page.pathname === '/shell.html' ? page.href : '';
}

/** A path of this very origin; browsers read a backslash, or what follows two slashes, as another one. */
export function safeRedirectTarget(wanted: string, address: URL): string {
  if (!/^\/(?!\/)/.test(wanted) || /\\|:\/\//.test(wanted)) return '';
  const target = URL.parse(wanted, address);
  return target?.origin === address.origin ? target.href : '';
}

/**
 * Where the client's gateway takes the code, or a page of the market that asks for one. Apps lie on this origin too, or
 * are reached through it: with the code, one of them would have the whole session.
 */
function clientCallback(wanted: string, address: URL): URL | null {
  const callback = wanted ? URL.parse(wanted, address) : null;
  if (!callback) return null;
  const isGateway =
    /^https?:$/.test(callback.protocol) &&
    isLoopback(callback) &&
    callback.pathname === MARKET_CALLBACK &&
    !callback.username &&
    !callback.password;
  const isOurs = callback.origin === address.origin && /^\/market\/(?!run\/)/.test(callback.pathname);
  return isGateway || isOurs ? callback : null;
}

const isLoopback = ({ hostname }: URL) => hostname === '127.0.0.1' || hostname === 'localhost';
