import { aboutInfo } from '../diagnostics/about.ts';
import { answerRoute, success } from '../plane/answer.ts';

export const routes = [answerRoute('GET', '/about', () => success(aboutInfo()), { public: true })];
