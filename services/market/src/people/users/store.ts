import { randomBytes } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import { asRecord, deepFreeze, documentStore, fileVersion, isAbsent, isRecord, patiently, serial } from '#common';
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
export function readPeople(dataRoot: string): People {
  const file = fileIn(dataRoot);
  const own = written.get(file);
  if (own?.version === fileVersion(file)) return own.people;
  return documentStore(file, asPeople, { private: true }).read();
}

/** What this process has last written to each file. */
const written = new Map<string, { version: string; people: People }>();

/**
 * One change at a time; nothing is written when `edit` throws. The records belong to everybody: `edit` puts others in
 * their place. The file may have many megabytes, so it is written piece by piece and holds up no request.
 */
export function changePeople<R>(dataRoot: string, edit: (people: People) => R): Promise<R> {
  const file = fileIn(dataRoot);
  return serial(`people:${file}`, () => change());

  async function change(): Promise<R> {
    const version = fileVersion(file);
    const people = { ...readPeople(dataRoot) };
    const { users, sessions } = people;
    const result = edit(people);
    if (people.users === users && people.sessions === sessions) return result;
    const next = await writeBeside(file, piecesOf(people));
    if (fileVersion(file) !== version) {
      fs.rmSync(next);
      return change(); // somebody has changed it by hand in the meantime
    }
    patiently(() => fs.renameSync(next, file));
    for (const record of [...people.users, ...people.sessions]) if (!Object.isFrozen(record)) deepFreeze(record);
    written.set(file, { version: fileVersion(file), people });
    return result;
  }
}

/** A copy of an account, already in its place, to be changed at will. */
export function editUser(people: People, id: string): User | undefined {
  const found = people.users.find((user) => user.id === id);
  const copy = structuredClone(found);
  if (copy) people.users = people.users.map((user) => (user === found ? copy : user));
  return copy;
}

const fileIn = (dataRoot: string) => path.join(path.resolve(dataRoot), 'users.json');

function asPeople(found: unknown = {}): People | null {
  const { users, sessions } = asRecord(found);
  const isUsable = isRecord(found) && (isAbsent(users) || (Array.isArray(users) && users.every(isRecord)));
  if (!isUsable) return null;
  return {
    users: ((users as Partial<User>[] | undefined) ?? []).map(normalizeUser),
    sessions: sessionsIn<UserSession>(sessions),
  };
}

async function writeBeside(file: string, pieces: Iterable<string>): Promise<string> {
  const temporary = `${file}.tmp-${process.pid}-${randomBytes(3).toString('hex')}`;
  try {
    await fs.promises.mkdir(path.dirname(file), { recursive: true });
    await fs.promises.writeFile(temporary, pieces, { mode: 0o600, flush: true });
    return temporary;
  } catch (error) {
    await fs.promises.rm(temporary, { force: true });
    throw error;
  }
}

/** The document as indented JSON, some hundred records at a time. */
function* piecesOf({ users, sessions }: People): Generator<string> {
  yield '{\n  "users": [';
  yield* recordTexts(users);
  yield '\n  ],\n  "sessions": [';
  yield* recordTexts(sessions);
  yield '\n  ]\n}\n';
}

const AT_ONCE = 200;

function* recordTexts(records: readonly object[]): Generator<string> {
  for (let from = 0; from < records.length; from += AT_ONCE) {
    const texts = records.slice(from, from + AT_ONCE).map((record) => JSON.stringify(record, null, 2));
    yield `${from > 0 ? ',' : ''}\n${texts.join(',\n')}`.replaceAll('\n', '\n    ');
  }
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
