// The first start reads this on whatever Node the machine has, so it is plain JavaScript for Node 18.

/**
 * What a program must be told to go by the machine's usual settings: the proxy in the ordinary variables, in either
 * spelling, and the certificates that the system trusts. What lies on this machine is never the proxy's.
 */
export function networkSettings(env) {
  const named = (env.no_proxy || env.NO_PROXY || '').split(',').filter(Boolean);
  // Node knows the star for everything only where it stands alone.
  const direct = named.includes('*') ? '*' : [...new Set([...named, 'localhost', '127.0.0.1', '::1'])].join(',');
  const settings = {
    NODE_USE_ENV_PROXY: '1',
    NODE_USE_SYSTEM_CA: env.NODE_USE_SYSTEM_CA ?? '1',
    UV_THREADPOOL_SIZE: env.UV_THREADPOOL_SIZE ?? '16', // a dead name server holds up two look-ups at a time otherwise
    no_proxy: direct,
    NO_PROXY: direct,
  };
  for (const name of ['http_proxy', 'https_proxy']) {
    const given = env[name] || env[name.toUpperCase()];
    if (!given) continue;
    const address = proxyAddress(given);
    if (!address) console.error(`${name.toUpperCase()} names no HTTP proxy, so none is used.`);
    settings[name] = settings[name.toUpperCase()] = address;
  }
  return settings;
}

/** The address in the only form with which Node starts; empty when there is none. */
function proxyAddress(given) {
  const whole = given.includes('://') ? given : `http://${given}`;
  const address = whole.replace(/\\|%(?![\da-f]{2})/gi, encodeURIComponent); // as in DOMAIN\name and 100%
  try {
    const { protocol, username, password, pathname, search, hash, href } = new URL(address);
    decodeURIComponent(username + password); // as Node does
    return /^https?:$/.test(protocol) && pathname + search + hash === '/' ? href : '';
  } catch {
    return '';
  }
}
