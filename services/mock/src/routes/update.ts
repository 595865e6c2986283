import { updateView } from '../diagnostics/updates/view.ts';
import { answerRoute, success } from '../plane/answer.ts';

export const routes = [
  answerRoute('GET', '/update/check', async ({ query }) => success(await updateView(query.current, query.platform)), {
    public: true,
  }),
];
