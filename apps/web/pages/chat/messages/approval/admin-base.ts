import { asRecord, textOf, withoutSlash } from '#common/text';
import { serviceSettings } from '../../../data/client/services.ts';

declare global {
  interface Window {
    /** Where approvers work when the gateway names no usable place; a deployment writes it into the page. */
    APPROVAL_FALLBACK_BASE?: string;
    /** A domain whose hosts are never linked to. */
    BLOCKED_DOMAIN?: string;
  }
}

let adminBase = '';
let here = false;
let loaded = false;
let pending: Promise<string> | undefined;

/** The place in the workbench where held writes wait; it opens with the requests for data. */
const HELD_WRITES = '#/approvals?tab=write';

export const heldWritesUrl = (base: unknown) => approvalUrl(base) + HELD_WRITES;

/** The workbench in which held writes are approved. */
export function approvalUrl(base?: unknown): string {
  return `${approvalAdminBase(base)}/data/admin/`;
}

/** The address under which the workbench lies, from an address or from the gateway's view of its services. */
export function approvalAdminBase(named?: unknown): string {
  const services = asRecord(named);
  const places = [services, asRecord(services.data), asRecord(services.services)];
  const centers = places.map(({ center }) => textOf(asRecord(center).base));
  const url = URL.parse(textOf(named) || centers.find(Boolean) || '');
  if (!url || !/^https?:$/.test(url.protocol) || isBlocked(url.hostname)) return fallback();
  return withoutSlash(url.origin + url.pathname);
}

function fallback(): string {
  return globalThis.window?.APPROVAL_FALLBACK_BASE ?? '';
}

function isBlocked(host: string): boolean {
  const domain = globalThis.window?.BLOCKED_DOMAIN?.toLowerCase();
  return Boolean(domain) && (host === domain || host.endsWith(`.${domain}`));
}

/** Without a data service this machine keeps the held writes, and they are approved in a terminal. */
export const approvedHere = () => here;

export function currentAdminBase(): string {
  return adminBase || fallback();
}

/** Asks the gateway for the workbench once, and leads the cards there that were drawn before it answered. */
export function ensureAdminBase(): Promise<string> {
  if (loaded) return Promise.resolve(adminBase);
  pending ??= serviceSettings().then((reply) => {
    adminBase = approvalAdminBase(reply.data ?? reply.body);
    here = reply.data?.configured === false;
    loaded = true;
    pending = undefined;
    applyAdminBase(document);
    return adminBase;
  });
  return pending;
}

/** Leads the approval links in `root` to the workbench, and gives how many there are. */
export function applyAdminBase(root: ParentNode, base = currentAdminBase()): number {
  const links = root.querySelectorAll<HTMLAnchorElement>('.approval-link');
  for (const link of links) link.href = heldWritesUrl(base);
  return links.length;
}

export function _resetAdminBase(base = ''): void {
  adminBase = base;
  here = false;
  loaded = base !== '';
  pending = undefined;
}
