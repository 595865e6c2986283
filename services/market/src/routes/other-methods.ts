import { Refusal } from '#common';
import { type RouteSpec, route } from '#server';

/** For paths that say so when they don't know a method; elsewhere such a request finds nothing. It comes after their own. */
export function otherMethods(...paths: string[]): RouteSpec[] {
  return paths.map((path) =>
    route('*', path, { body: 'stream' }, ({ req }) => {
      throw new Refusal('method_not_allowed', `该路径不支持 ${req.method}`);
    }),
  );
}
