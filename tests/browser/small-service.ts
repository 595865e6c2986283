/*
 * Runs a small web service around one JSON document that lists the drawings, with the files in a
 * folder beside it. The drawing routes take the person's name from the session; an upload is first
 * received to disk and then entered in the document under that name. The pages are served without
 * a session, so that the log-in form itself can load.
 */
import path from 'node:path';
import { documentStore, isRecord, Refusal } from '#common';
import {
  adminSession,
  hashPassword,
  isPassword,
  SIGN_IN_STATUSES,
  signedValues,
  signInGuard,
  subjectFirst,
} from '#identity';
import { answer, createService, receiveFile, route, type Service, staticFolder } from '#server';

interface Cabinet {
  drawings: { name: string; size: number; sha256: string; by: string }[];
}

/**
 * A missing document (undefined) counts as an empty list, while a found one of another shape gives
 * null. The entries themselves aren't checked.
 */
const asCabinet = (found: unknown = { drawings: [] }) =>
  isRecord(found) && Array.isArray(found.drawings) ? (found as unknown as Cabinet) : null;

/** A whole service of the kind that this system has several of: a console, a log-in, a document, an upload, a table. */
export async function createDrawings(settings: { folder: string; pages: string; password: string }): Promise<Service> {
  const cabinet = documentStore(path.join(settings.folder, 'cabinet.json'), asCabinet);
  const password = await hashPassword(settings.password);
  const session = adminSession({
    cookie: 'drawings',
    values: signedValues({ key: settings.password, form: subjectFirst }),
    lifeMs: 3_600_000,
    guard: signInGuard({ failures: 5 }),
  });
  const caller = ({ req }: { req: import('node:http').IncomingMessage }) => session.require(req).subject;
  const page = staticFolder(settings.pages);

  return createService({
    envelope: {
      success: (data) => ({ data }),
      refusal: ({ reason, message }) => ({ reason, message }),
    },
    statuses: { ...SIGN_IN_STATUSES, drawing_exists: 409 },
    routes: [
      route('POST', '/api/login', {}, async ({ req, body }) => {
        // One password serves everyone; the typed name becomes the subject and later the 'by' of
        // an upload. null stands for a wrong password.
        const check = async () => ((await isPassword(password, String(body.password))) ? String(body.name) : null);
        const { subject, cookie } = await session.signIn(req, check);
        return answer({ data: subject, headers: { 'set-cookie': cookie } });
      }),
      route('POST', '/api/logout', {}, ({ req }) => answer({ headers: { 'set-cookie': session.signOut(req) } })),
      route('GET', '/api/me', { caller }, (ctx) => ctx.caller),
      route('GET', '/api/drawings', { caller }, () => cabinet.read().drawings),
      route('PUT', '/api/drawings/:name', { caller, body: 'stream' }, async ({ req, params, caller: by }) => {
        const name = params.name!;
        // Received before the change begins, so a slow upload doesn't hold up the document. The
        // limit is 67,108,864 bytes.
        const file = await receiveFile(req, settings.folder, { limit: 64 << 20 });
        return cabinet.change(({ drawings }) => {
          if (drawings.some((one) => one.name === name)) {
            // Discarded before the throw, or the received body would stay behind in the folder.
            file.discard();
            throw new Refusal('drawing_exists', `已有同名图纸：${name}`);
          }
          // Stored under its digest, so the name a person chose doesn't become a path.
          file.keep(path.join(settings.folder, 'files', file.sha256));
          drawings.push({ name, size: file.size, sha256: file.sha256, by });
        });
      }),
      route('GET', '/*file', { raw: true }, ({ req, res, params }) => page(req, res, params.file || 'drawings.html')),
    ],
  });
}
