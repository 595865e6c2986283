import { selfCheck } from '../diagnostics/self-check.ts';
import { answerRoute, success } from '../plane/answer.ts';

export const routes = [
  answerRoute('GET', '/selfcheck', async ({ req }) => success(await selfCheck(req.socket.localPort ?? 18080)), {
    public: true,
  }),
];
