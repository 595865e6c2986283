import { usageSummary } from '../diagnostics/usage-summary.ts';
import { answerRoute, success } from '../plane/answer.ts';

export const routes = [
  answerRoute('GET', '/usage/summary', async ({ query }) => success(await usageSummary(query.days))),
];
