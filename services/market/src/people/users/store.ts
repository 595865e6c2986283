import path from 'node:path';
import { asRecord, type DocumentStore, documentStore, isAbsent, isRecord } from '#common';
import { type KeptSession, sessionFinder, sessionsIn } from '../kept-sessions.ts';
import { normalizeUser, type User } from './record.ts';

interface UserSession extends KeptSession {
  userId: string;
  createdAt: string;
  expiresAt: string;
}

export interface People {
  users: readonly User[];
  sessions: readonly UserSession[];
}

/** Damaged accounts are neither read nor written until somebody has mended the file. */
export const readPeople = (dataRoot: string): People => peopleIn(dataRoot).read();

/**
 * One change at a time; nothing is written when `edit` throws. The records belong to everybody: `edit` puts others in
 * their place. The file may have many megabytes, and no request waits while it is written.
 */
export const changePeople = <R>(dataRoot: string, edit: (people: People) => R): Promise<R> =>
  peopleIn(dataRoot).changeParts(edit);

/** A copy of an account, already in its place, to be changed at will. */
export function editUser(people: People, id: string): User | undefined {
  const found = people.users.find((user) => user.id === id);
  const copy = structuredClone(found);
  if (copy) people.users = people.users.map((user) => (user === found ? copy : user));
  return copy;
}

function peopleIn(dataRoot: string): DocumentStore<People> {
  return documentStore(path.join(dataRoot, 'users.json'), asPeople, { private: true });
}

function asPeople(found: unknown = {}): People | null {
  const { users, sessions } = asRecord(found);
  const isUsable = isRecord(found) && (isAbsent(users) || (Array.isArray(users) && users.every(isRecord)));
  if (!isUsable) return null;
  return {
    users: ((users as Partial<User>[] | undefined) ?? []).map(normalizeUser),
    sessions: sessionsIn<UserSession>(sessions),
  };
}

interface PeopleIndex {
  byId: Map<string, User>;
  sessionOf(token: string): UserSession | undefined;
}

const indexes = new WeakMap<People, PeopleIndex>();

/** Thousands of accounts cost a request nothing: a document that hasn't changed is the same object. */
export function indexOf(people: People): PeopleIndex {
  const known = indexes.get(people);
  if (known) return known;
  const { users, sessions } = people;
  const index = { byId: new Map(users.map((user) => [user.id, user])), sessionOf: sessionFinder(sessions) };
  indexes.set(people, index);
  return index;
}
