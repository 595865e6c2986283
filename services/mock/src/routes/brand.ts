import { readBrand, saveBrand } from '#profile';
import type { RouteContext } from '#server';
import { type Answer, answerRoute, refuse, success } from '../plane/answer.ts';
import { adminOf } from '../plane/caller.ts';

export const routes = [
  answerRoute('GET', '/brand', () => success(readBrand()), { public: true }),
  answerRoute('POST', '/config/brand', save),
];

function save({ req, body }: RouteContext): Answer {
  if (!adminOf(req)) return refuse(403, '需要管理员身份', { reason: 'admin_required' });
  const saved = saveBrand(body);
  if (!saved.ok) return refuse(400, '品牌配置不合法', { reason: 'bad_brand', details: saved.errors });
  return success({ saved: true, file: saved.file, brand: saved.brand });
}
