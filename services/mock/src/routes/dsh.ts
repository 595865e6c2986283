import { answerRoute, success } from '../plane/answer.ts';
import { openWorkbench, workbenchStatus } from '../settings/workbench.ts';

export const routes = [
  answerRoute('GET', '/dsh/info', async ({ query }) => success(await openWorkbench(query.fresh === '1'))),
  answerRoute('GET', '/dsh/status', () => success(workbenchStatus())),
];
