/*
 * Serves the usage summary for the days given in the query, under the feature envelope.
 */
import * as calls from '#contracts/diagnostics';
import { serve } from '#server';
import { usageSummary } from '../diagnostics/usage-summary.ts';
import { featureForm } from '../http.ts';

export const routes = [serve(calls.usageSummary, { envelope: featureForm }, ({ query }) => usageSummary(query.days))];
