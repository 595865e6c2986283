import * as calls from '../../calls/apps.ts';
import { tellOutcome } from '../outcome.ts';

/** Sends a version to its review, also in place of its developer. */
export async function submitVersion(appId: string, version: string): Promise<boolean> {
  const reply = await calls.submitVersion(appId, version);
  return tellOutcome(reply, `已送审：${appId}@${version}`, '送审失败');
}
