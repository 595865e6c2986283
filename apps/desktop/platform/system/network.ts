import http from 'node:http';
import tls from 'node:tls';
import { networkSettings, runChild } from '#common';
import { powershell } from './powershell.ts';

/**
 * Lets this program, and every one that it starts, go by the system's proxy and trust the certificates that the system
 * trusts. `addresses` are those that will be asked: a proxy script answers for each of them.
 */
export async function joinNetwork(addresses: string[]): Promise<void> {
  const { env } = process;
  const isNamed = ['http_proxy', 'https_proxy'].some((name) => env[name] || env[name.toUpperCase()]);
  const found = process.platform === 'win32' && !isNamed ? await windowsProxy(addresses) : {};
  Object.assign(env, networkSettings({ ...env, ...found }));
  http.setGlobalProxyFromEnv(env);
  const certificates = [...tls.getCACertificates('default'), ...tls.getCACertificates('system')];
  tls.setDefaultCACertificates([...new Set(certificates)]);
}

/** The proxy that the user, or a company's rules, have set in Windows, in the form in which other systems say it. */
async function windowsProxy(addresses: string[]): Promise<NodeJS.ProcessEnv> {
  const place = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings';
  const { stdout } = await runChild('reg', ['query', place]);
  return hasScript(stdout) ? proxyByScript([...addresses, ...ANYWHERE], askScript) : proxyOf(stdout, addresses);
}

const valueIn = (listing: string, name: string) =>
  new RegExp(`^ *${name} +REG_\\w+ +(\\S.*?)\\s*$`, 'm').exec(listing)?.[1] ?? '';

const hasScript = (listing: string) => valueIn(listing, 'AutoConfigURL') !== '';

/**
 * Reads the listing of Windows' internet settings. Other programs don't know its patterns for hosts that need no proxy,
 * such as `10.*`: those of `addresses` that they mean are named.
 */
export function proxyOf(listing: string, addresses: string[]): NodeJS.ProcessEnv {
  const server = valueIn(listing, 'ProxyServer');
  if (Number(valueIn(listing, 'ProxyEnable')) !== 1 || !server) return {};
  // One address for everything, or `http=…;https=…`
  const named = Object.fromEntries(server.split(';').map((part) => part.split('=')));
  const address = (kind: string) => {
    const found = server.includes('=') ? named[kind] : server;
    return found && (found.includes('://') ? found : `http://${found}`);
  };
  const patterns = valueIn(listing, 'ProxyOverride').split(';').filter(Boolean);
  const hosts = addresses.map((one) => new URL(one).hostname);
  const direct = [
    ...patterns.filter((pattern) => pattern !== LOCAL),
    ...hosts.filter((host) => patterns.some((pattern) => means(pattern, host))),
  ];
  return { http_proxy: address('http'), https_proxy: address('https'), no_proxy: [...new Set(direct)].join(',') };
}

/** Every name without a dot. */
const LOCAL = '<local>';

function means(pattern: string, host: string): boolean {
  if (pattern === LOCAL) return !host.includes('.');
  return new RegExp(`^${pattern.split('*').map(RegExp.escape).join('.*')}$`, 'i').test(host);
}

/** For the way to what nobody has named yet. */
const ANYWHERE = ['https://example.com/', 'http://example.com/'];

/**
 * Other programs know one proxy for everything, but for the hosts that need none. `ask` gives the proxy of each address,
 * or the address itself.
 */
export async function proxyByScript(
  addresses: string[],
  ask: (addresses: string[]) => Promise<string[]>,
): Promise<NodeJS.ProcessEnv> {
  const ways = new Map<string, string>();
  const answers = await ask(addresses).catch(() => []); // a policy may forbid the question
  for (const [at, answer] of answers.entries()) ways.set(addresses[at]!, answer);
  const isDirect = ([address, way]: [string, string]) => new URL(way).host === new URL(address).host;
  const proxied = [...ways].filter((way) => !isDirect(way));
  const first = (kind: string) => proxied.find(([address]) => address.startsWith(kind))?.[1];
  const direct = [...ways].filter(isDirect).map(([address]) => new URL(address).hostname);
  return { http_proxy: first('http:'), https_proxy: first('https:'), no_proxy: [...new Set(direct)].join(',') };
}

async function askScript(addresses: string[]): Promise<string[]> {
  const script = `$proxy = [Net.WebRequest]::GetSystemWebProxy()
    $env:ADDRESSES -split ' ' | ForEach-Object { $proxy.GetProxy($_).AbsoluteUri }`;
  return (await powershell(script, { ADDRESSES: addresses.join(' ') })).split(/\s+/);
}
