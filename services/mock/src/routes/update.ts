/*
 * Passes the current and platform values of the query on to updateView, on a public route.
 */
import * as calls from '#contracts/updates';
import { serve } from '#server';
import { updateView } from '../diagnostics/updates.ts';
import { featureForm } from '../http.ts';

export const routes = [
  serve(calls.updateCheck, { envelope: featureForm, public: true }, ({ query }) =>
    updateView(query.current, query.platform),
  ),
];
