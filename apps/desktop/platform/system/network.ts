import http from 'node:http';
import tls from 'node:tls';
import { runChild } from '#common';

let ready: Promise<void> | undefined;

/** `fetch` by way of the system's proxy, which also trusts the certificates that the system trusts. */
export const systemFetch: typeof fetch = async (...request) => {
  ready ??= useSystemNetwork();
  await ready;
  return fetch(...request);
};

const OWN_MACHINE = 'localhost,127.0.0.1,::1';

async function useSystemNetwork(): Promise<void> {
  const certificates = [...tls.getCACertificates('default'), ...tls.getCACertificates('system')];
  tls.setDefaultCACertificates([...new Set(certificates)]);
  const proxy = process.platform === 'win32' ? await windowsProxy() : process.env;
  const no_proxy = [proxy.no_proxy ?? proxy.NO_PROXY, OWN_MACHINE].filter(Boolean).join(',');
  http.setGlobalProxyFromEnv({ ...proxy, no_proxy });
}

/** The proxy that the user has set in Windows, in the form in which other systems say it. */
async function windowsProxy(): Promise<NodeJS.ProcessEnv> {
  const place = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings';
  const { stdout } = await runChild('reg', ['query', place]);
  return proxyOf(stdout) ?? process.env;
}

/** Reads the listing of Windows' internet settings; null when no proxy is in use. */
export function proxyOf(listing: string): NodeJS.ProcessEnv | null {
  const value = (name: string) => new RegExp(`^ *${name} +REG_\\w+ +(\\S.*?)\\s*$`, 'm').exec(listing)?.[1] ?? '';
  const server = value('ProxyServer');
  if (Number(value('ProxyEnable')) !== 1 || !server) return null;
  // One address for everything, or `http=…;https=…`
  const named = Object.fromEntries(server.split(';').map((part) => part.split('=')));
  const address = (kind: string) => {
    const found = server.includes('=') ? named[kind] : server;
    return found && (found.includes('://') ? found : `http://${found}`);
  };
  const direct = value('ProxyOverride')
    .split(';')
    .filter((host) => host && host !== '<local>');
  return { http_proxy: address('http'), https_proxy: address('https'), no_proxy: direct.join(',') };
}
