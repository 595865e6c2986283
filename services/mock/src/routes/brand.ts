/*
 * Serves the brand settings on a public route and saves them for an administrator. `saveBrand`
 * reports bad input as a result instead of throwing, so `save` has to turn that into a refusal
 * with the list of errors.
 */
import { Refusal } from '#common';
import * as calls from '#contracts/settings';
import { readBrand, saveBrand } from '#profile';
import { route, routeGroup, serve } from '#server';
import { administrator } from '../accounts/administrator.ts';
import { reasonForm } from '../http.ts';

export const routes = routeGroup({ envelope: reasonForm }, [
  serve(calls.readBrand, { public: true }, () => readBrand()),
  route('POST', '/config/brand', { caller: administrator('需要管理员身份') }, ({ body }) => save(body)),
]);

function save(given: unknown) {
  const saved = saveBrand(given);
  if (!saved.ok) throw new Refusal('bad_brand', '品牌配置不合法', { details: saved.errors });
  return { saved: true, file: saved.file, brand: saved.brand };
}
