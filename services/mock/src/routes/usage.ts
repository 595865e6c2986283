import { route } from '#server';
import { usageSummary } from '../diagnostics/usage-summary.ts';
import { featureForm } from '../http.ts';

export const routes = [
  route('GET', '/usage/summary', { envelope: featureForm }, ({ query }) => usageSummary(query.days)),
];
