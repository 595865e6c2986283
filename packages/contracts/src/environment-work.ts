/**
 * How long each hop waits for work on an environment. A back end may take minutes to be fetched, started and tried. Each
 * hop waits a little longer than the next one inward, so that the innermost reason arrives.
 */
export const ENVIRONMENT_WORK_MS = { page: 630_000, client: 615_000, server: 600_000 };

const WORK = [
  /^\/env\/(vms|release-plan|builds|alerts)(\/|$)/,
  /^\/market\/api\/v1\/center\/my-envs(\/|$)/,
  /^\/market\/api\/v1\/apps\/[^/]+\/(release(\/rollback)?|review-env\/rebuild)$/,
  /^\/market\/api\/v1\/review$/, // an approval may release at once
  /^\/(env\/admin\/api|market\/api\/v1)\/env-requests\/[^/]+\/approve$/,
];

/** Whether a request has to wait for such work. Everything else answers quickly or not at all. */
export function isEnvironmentWork(method: string | undefined, pathname: string): boolean {
  return method !== 'GET' && method !== 'HEAD' && WORK.some((path) => path.test(pathname));
}
