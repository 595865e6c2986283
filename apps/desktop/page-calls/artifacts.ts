/*
 * Answers a page's requests to reveal or open a file that the agent made. Both handlers go through
 * withFile, which asks the gateway for the path behind the id, hands that path to the action, and
 * turns a failure at either step into a reply with ok false.
 */
import { describeError, textOf } from '#common';
import { askService } from '#contracts/ask-service';
import type { Unchecked } from '#contracts/call';
import type { DesktopReply } from '#contracts/desktop';
import { type LocateReply, locateArtifact } from '#contracts/outcomes';
import type { HostPlatform } from '../platform/host-platform.ts';
import type { HostSettings } from '../start/settings.ts';
import type { PageCalls } from './calls.ts';

const ARTIFACT_ID_RE = /^a_\d{1,18}_\d{1,4}$/;
const LOCATE_LIMIT_MS = 5000;

type GatewayAccess = Pick<HostSettings, 'gateway' | 'localToken'>;

/** Where a file that the agent made lies. No page learns it. */
async function artifactAbsPath(id: string, { gateway, localToken }: GatewayAccess): Promise<string> {
  // The whole id has to match, so a_17_3 passes while a_17, a_17_12345 and the text of a missing
  // id are refused before a request goes out.
  if (!ARTIFACT_ID_RE.test(id)) throw new Error('成果 id 不合法');
  const headers = { 'x-davudov-local-token': localToken };
  const reply = await askService(gateway, locateArtifact, { id }, null, { headers, timeoutMs: LOCATE_LIMIT_MS });
  if (!reply.status) throw new Error(reply.detail);
  const located: Unchecked<LocateReply> | undefined = reply.json;
  const file = textOf(located?.absPath);
  // A reply can be ok and still carry no path, so both are checked.
  if (!reply.ok || !file) throw new Error(`定位失败（HTTP ${reply.status}）`);
  return file;
}

export function artifactCalls(platform: HostPlatform, access: GatewayAccess): PageCalls {
  const withFile =
    (act: (file: string) => Promise<DesktopReply>) =>
    async (id: unknown): Promise<DesktopReply> => {
      try {
        // The inner await keeps a rejection of act within this try; a bare return would let it get
        // past the catch.
        return await act(await artifactAbsPath(String(id), access));
      } catch (fault) {
        return { ok: false, message: describeError(fault) || '定位失败' };
      }
    };
  return {
    'davudov:artifact-reveal': withFile(async (file) => {
      await platform.showInFolder(file);
      return { ok: true };
    }),
    'davudov:artifact-open': withFile(async (file) => {
      try {
        await platform.open(file);
        return { ok: true };
      } catch {
        return { ok: false, message: '系统里没有能打开这个文件的应用' };
      }
    }),
  };
}
