import type { KeyObject } from 'node:crypto';
import { createService, type Service } from '#server';
import { createParts } from './parts.ts';
import { aboutRoutes } from './routes/about.ts';
import { decisionRoutes } from './routes/decisions.ts';
import { downloadRoutes } from './routes/downloads.ts';
import { intakeRoutes } from './routes/intake.ts';
import { ledgerRoutes } from './routes/ledger.ts';
import { releaseRoutes } from './routes/releases.ts';
import { signInRoutes } from './routes/sign-in.ts';
import { serviceForm } from './service-form.ts';
import type { Settings } from './settings.ts';

/** The road of the client's installer, from a development build to a published release. */
export function createReleaseService(settings: Settings, trustKey: KeyObject | null): Service {
  const parts = createParts(settings, trustKey);
  const features = [
    releaseRoutes, // first, for every client asks it for updates
    downloadRoutes,
    aboutRoutes,
    signInRoutes,
    ledgerRoutes,
    intakeRoutes,
    decisionRoutes,
  ];
  return createService({
    ...serviceForm,
    routes: features.flatMap((routesOf) => routesOf(parts)),
    before: ({ url }) => {
      decodeURIComponent(url.pathname); // an address that can't be read is a fault, not a missing page
      return false;
    },
    server: { maxHeaderSize: MOST_HEADERS, requestTimeout: LONGEST_UPLOAD_MS },
  });
}

/** An upload's notes and changes travel in a header. */
const MOST_HEADERS = 64 << 10;

/** An installer may come over a slow line. */
const LONGEST_UPLOAD_MS = 6 * 3_600_000;
