import path from 'node:path';
import {
  asRecord,
  cutPoints,
  type DocumentStore,
  documentStore,
  isAbsent,
  isRecord,
  newId,
  numberOf,
  Refusal,
  textOf,
} from '#common';
import type { DevApply, PublicDev, PublicUser } from '#contracts/market-people';
import { type KeptSession, sessionFinder, sessionsIn } from '../kept-sessions.ts';
import { isValidPhone } from '../users/rules.ts';

/** A developer's profile as it is kept. */
export interface DevProfile extends Omit<PublicDev, 'ownerUserId'> {
  /** Only in older profiles, which sign in with a password of their own. */
  salt?: string;
  hash?: string;
  approvedAt: string | null;
  rejectReason?: string;
  /** The account behind it, once the two are linked. */
  ownerUserId?: string;
}

export interface DevSession extends KeptSession {
  devId: string;
  createdAt: string;
  /** Milliseconds since 1970. */
  expiresAt: number;
}

interface DevAuditNote {
  at: string;
  action: 'dev-sso-create' | 'dev-profile-ensure' | 'dev-profile-link';
  devId: string;
  userId: string;
  email: string;
  autoApprove?: boolean;
}

export interface Developers {
  devs: DevProfile[];
  sessions: DevSession[];
  applies: DevApply[];
  /** How profiles came to be. */
  audit: DevAuditNote[];
}

/** Damaged profiles are neither read nor written until somebody has mended the file. */
export function developersIn(dataRoot: string): DocumentStore<Developers> {
  return documentStore(path.join(dataRoot, 'devs.json'), asDevelopers, { private: true });
}

function asDevelopers(found: unknown = {}): Developers | null {
  const { devs, sessions, applies, audit } = asRecord(found);
  const isList = (value: unknown) => isAbsent(value) || (Array.isArray(value) && value.every(isRecord));
  if (!isRecord(found) || ![devs, applies, audit].every(isList)) return null;
  return {
    devs: ((devs ?? []) as Partial<DevProfile>[]).map(normalizeDev),
    sessions: sessionsIn<DevSession>(sessions),
    applies: (applies ?? []) as DevApply[],
    audit: (audit ?? []) as DevAuditNote[],
  };
}

function normalizeDev(stored: Partial<DevProfile>): DevProfile {
  return {
    ...stored,
    email: textOf(stored.email),
    phone: textOf(stored.phone),
    name: textOf(stored.name),
    status: stored.status || 'active',
    quota: numberOf(stored.quota) || 1,
    envId: textOf(stored.envId),
    source: stored.source || 'register',
  } as DevProfile;
}

interface DevIndex {
  byId: Map<string, DevProfile>;
  sessionOf(token: string): DevSession | undefined;
}

const indexes = new WeakMap<Developers, DevIndex>();

/** Made once for each state of the file. */
export function indexOf(developers: Developers): DevIndex {
  const known = indexes.get(developers);
  if (known) return known;
  const index: DevIndex = {
    byId: new Map(developers.devs.map((dev) => [dev.id, dev])),
    sessionOf: sessionFinder(developers.sessions),
  };
  indexes.set(developers, index);
  return index;
}

/** The only form in which a profile leaves the market. */
export function publicDev(dev: DevProfile): PublicDev {
  const {
    id,
    email,
    phone,
    name,
    status,
    quota,
    envId,
    createdAt,
    lastLoginAt = null,
    source,
    ownerUserId = null,
  } = dev;
  return { id, email, phone, name, status, quota, envId, createdAt, lastLoginAt, source, ownerUserId };
}

/** The profile of an account that has none linked to it: the person is known by e-mail, else by phone. */
export function findProfile(devs: DevProfile[], user: PublicUser): DevProfile | undefined {
  const free = devs.filter(({ ownerUserId }) => !ownerUserId || ownerUserId === user.id);
  const email = emailOf(user.email);
  const phone = textOf(user.phone);
  return (
    free.find((dev) => emailOf(dev.email) === email) ??
    (isValidPhone(phone) ? free.find((dev) => dev.phone === phone) : undefined)
  );
}

export const emailOf = (value: unknown) => textOf(value).toLowerCase();

/** A profile without a password: its person signs in with the account. */
export function profileFor(user: PublicUser, source: DevProfile['source'], isApproved = true): DevProfile {
  const now = new Date().toISOString();
  return {
    id: newId('dev-'),
    email: emailOf(user.email),
    phone: isValidPhone(user.phone) ? user.phone.trim() : '',
    name: cutPoints(textOf(user.name), 40),
    status: isApproved ? 'active' : 'pending',
    quota: 1,
    envId: '',
    createdAt: now,
    approvedAt: isApproved ? now : null,
    lastLoginAt: null,
    source,
    ownerUserId: user.id,
  };
}

export const unknownDev = () => new Refusal('not_found', '开发者不存在');
