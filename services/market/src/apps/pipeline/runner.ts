import type { IncomingMessage } from 'node:http';
import { sameSecret, textOf } from '#common';
import type { Settings } from '../../settings.ts';

/** Whether the CI runner asks. Nobody is it while no token is set. */
export function pipeAuthorized(
  req: Pick<IncomingMessage, 'headers'>,
  { pipeline }: Pick<Settings, 'pipeline'>,
): boolean {
  return sameSecret(textOf(req.headers['x-pipeline-token']), pipeline.token);
}
