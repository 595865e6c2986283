/*
 * Runs the self check on a public route against the port the request came in on, or 18080 when the
 * socket tells none.
 */
import * as calls from '#contracts/diagnostics';
import { serve } from '#server';
import { selfCheck } from '../diagnostics/self-check.ts';
import { featureForm } from '../http.ts';

export const routes = [
  serve(calls.selfCheck, { envelope: featureForm, public: true }, ({ req }) =>
    selfCheck(req.socket.localPort ?? 18080),
  ),
];
